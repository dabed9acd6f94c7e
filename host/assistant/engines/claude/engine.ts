import { posix } from 'node:path'
import type { Engine, EngineInstall } from '../contract'
import { fieldsIn } from '../records'
import { windowsPlaces, wingetPlaces } from '../windows-places'
import { createClaudeCatalog } from './models'
import { createClaudeSession } from './session'
import { DEFAULTS } from './wire'

const candidates: EngineInstall['candidates'] = (home, { list, platform, env }) => {
  if (platform !== 'win32') {
    return [
      posix.join(home, '.local/bin/claude'),
      posix.join(home, '.claude/local/claude'),
      '/opt/homebrew/bin/claude',
      '/usr/local/bin/claude',
    ]
  }
  const places = windowsPlaces(home, env)
  return [
    `${home}\\.local\\bin\\claude.exe`,
    ...wingetPlaces(places, { id: 'Anthropic.ClaudeCode', link: 'claude.exe' }, list),
    `${places.appData}\\npm\\node_modules\\@anthropic-ai\\claude-code\\bin\\claude.exe`,
  ]
}

export const claudeEngine: Engine = {
  id: 'claude',
  name: 'Claude',
  cli: 'Claude Code',
  install: {
    platforms: ['darwin', 'win32'],
    candidates,
    teamId: 'Q6L2SF6YDW',
    identifier: 'com.anthropic.claude-code',
    authenticode: {
      // The certificate is renewed every year; its subject and root stay.
      subject: [
        'jurisdictionC=US',
        'jurisdictionST=Delaware',
        'businessCategory=Private Organization',
        'serialNumber=4860621',
        'C=US',
        'ST=California',
        'L=San Francisco',
        'O=Anthropic, PBC',
        'CN=Anthropic, PBC',
      ],
      // DigiCert Trusted Root G4.
      anchors: ['59df317bfa9f4f0ab7ca514d7772296aa2c765b87664d08b96e57399e364729c'],
    },
    versions: { min: '2.1.261' },
    // As its conversations are started: they don't see an account that only the operator's settings name.
    statusArgs: ['--restricted', 'auth', 'status', '--json'],
    signedIn: ({ code, stdout }) => code === 0 && fieldsIn(stdout).loggedIn === true,
    signInArgs: ['auth', 'login'],
    installUrl: 'https://code.claude.com/docs/en/setup',
  },
  dialogs: {
    install: {
      title: 'Install Claude',
      message: "Open Anthropic's install page for Claude Code?",
      detail:
        'The assistant runs Claude Code, which you install and sign in to with your own Claude account. Kelm Studio opens the official page in your browser; come back here when it is installed.',
      button: 'Open Page',
    },
    'sign-in': {
      title: 'Sign in to Claude',
      message: 'Sign in with your Claude account?',
      detail:
        "Claude opens Anthropic's sign-in page in your browser. Kelm Studio never sees your Claude password or token. What you ask the assistant, and the cluster data it reads to answer, goes to Anthropic under your own account.",
      button: 'Sign In',
    },
  },
  defaults: DEFAULTS,
  perTurnChoice: false,
  fileTools: 'own',
  createCatalog: createClaudeCatalog,
  session: createClaudeSession,
}
