import type { Engine } from '../contract'
import { install } from './install'
import { createCodexCatalog } from './models'
import { createCodexSession } from './session'
import type { Learned } from './session'

/** All conversations share what was learned of the operator's own Codex. */
export function createCodexEngine(): Engine {
  const learned: Learned = { servers: new Set(), features: new Map(), dismissed: new Set() }
  return {
    id: 'codex',
    name: 'ChatGPT',
    cli: 'Codex',
    install,
    dialogs: {
      install: {
        title: 'Install Codex',
        message: "Open OpenAI's install page for Codex?",
        detail:
          'The assistant on ChatGPT runs Codex, which you install and sign in to with your own ChatGPT account. Kelm Studio opens the official page in your browser; come back here when it is installed.',
        button: 'Open Page',
      },
      'sign-in': {
        title: 'Sign in to ChatGPT',
        message: 'Sign in with your ChatGPT account?',
        detail:
          "Codex opens OpenAI's sign-in page in your browser. Kelm Studio never sees your ChatGPT password or token. What you ask the assistant, and the cluster data it reads to answer, goes to OpenAI under your own account.",
        button: 'Sign In',
      },
    },
    defaults: { model: null, effort: null },
    perTurnChoice: true,
    fileTools: 'studio',
    preambleLines: [
      'About your tools in this session:',
      '- You have no shell and cannot run commands. Read a file of your working directory with source_read; find files, or text in them, with source_search.',
      '- Change files by applying a patch. Only .blueprint files in your working directory can be changed: every other write is refused.',
      '- When an instruction tells you to load or use a "skill", read it with instructions_read before you begin the work that it covers.',
      '- You work alone: do not start other agents or hand work to them.',
    ],
    createCatalog: (options) =>
      createCodexCatalog(options, (names) => names.forEach((name) => learned.servers.add(name))),
    session: (options) => createCodexSession(options, learned),
    newFeatures: () =>
      [...learned.features.values()]
        .filter(({ name }) => !learned.dismissed.has(name))
        .map((feature) => ({ ...feature })),
    dismissFeatures: (names) =>
      names.filter((name) => learned.features.has(name)).forEach((name) => learned.dismissed.add(name)),
  }
}

export const codexEngine = createCodexEngine()
