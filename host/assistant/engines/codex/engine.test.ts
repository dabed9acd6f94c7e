import { expect, it } from 'vitest'
import { install } from './install'
import { readModels } from './models'
import { spawnArgs, turnParams } from './wire'

it('looks for Codex where it is installed, the newest first', () => {
  const versions = ['v20.18.1', 'v22.9.0', 'system', 'v22.10.0']
  const mac = install.candidates('/op', { list: () => versions, platform: 'darwin', env: {} })
  expect(mac.slice(2, 6)).toEqual([
    '/op/.nvm/versions/node/v22.10.0/bin/codex',
    '/op/.nvm/versions/node/v22.9.0/bin/codex',
    '/op/.nvm/versions/node/v20.18.1/bin/codex',
    '/opt/homebrew/bin/codex',
  ])
  const list = (name: string) => (name.startsWith('C:\\op') ? ['OpenAI.Codex_b', 'OpenAI.Codex_a'] : null)
  const windows = install.candidates('C:\\op', { list, platform: 'win32', env: { ProgramFiles: 'C:\\Programs' } })
  expect(windows.slice(3)).toEqual([
    'C:\\op\\AppData\\Roaming\\npm\\node_modules\\@openai\\codex\\bin\\codex.js',
    'C:\\op\\AppData\\Local\\Microsoft\\WinGet\\Links\\codex.exe',
    ...['a', 'b'].flatMap((source) =>
      ['x86_64', 'aarch64'].map(
        (kind) =>
          `C:\\op\\AppData\\Local\\Microsoft\\WinGet\\Packages\\OpenAI.Codex_${source}\\codex-${kind}-pc-windows-msvc.exe`,
      ),
    ),
    'C:\\Programs\\WinGet\\Links\\codex.exe',
  ])
})

const MAC = '/lib/node_modules/@openai/codex'
const WINDOWS = 'C:\\npm\\@OpenAI\\codex'
it.each([
  ['darwin', 'arm64', `${MAC}/bin/codex.js`, `${MAC}/vendor/aarch64-apple-darwin/bin/codex`],
  ['darwin', 'ppc', `${MAC}/bin/codex.js`, null],
  ['darwin', 'arm64', `${MAC}/bin/Codex.js`, null],
  // The one for the other kind of computer runs as well.
  ['win32', 'arm64', `${WINDOWS}\\bin\\codex.js`, `${WINDOWS}\\vendor\\x86_64-pc-windows-msvc\\bin\\codex.exe`],
] as const)('on %s %s, %s starts %s', (platform, arch, launcher, program) => {
  expect(install.native!(launcher, { exists: (path) => path === program, arch, platform })).toBe(program)
})

it.each([
  [0, 'Logged in using ChatGPT', true],
  [0, 'API key configured - sk-***', true],
  [0, 'You are not logged in', false],
  [1, 'Logged in', false],
])('status %s with "%s": signed in %s', (code, stderr, isSignedIn) =>
  expect(install.signedIn({ code, stdout: '', stderr })).toBe(isSignedIn),
)

it('offers the models that Codex shows, with the efforts that hand no work to others', () => {
  const efforts = ['high', 'ultra', 'low'].map((reasoningEffort) => ({ reasoningEffort }))
  const entry = { id: 'gpt-6-astra', supportedReasoningEfforts: efforts, defaultReasoningEffort: 'ultra' }
  const data = [entry, { id: 'gpt-6-astra' }, { id: 'o4-mini', hidden: true }, { id: 'who@where' }, null]
  expect(readModels({ data })).toEqual([
    { value: 'gpt-6-astra', name: 'GPT-6-Astra', efforts: ['low', 'high'], recommended: null, more: false },
  ])
})

it('starts a process without what others have learned, and never without the tools of the studio', () => {
  const args = (servers: string[], features: string[] = []) => spawnArgs('http://x/"', { servers, features })
  expect(args([])).toHaveLength(217)
  expect(args(['studio'])).toEqual(args([]))
  expect(args([]).slice(-3)).toEqual([
    'mcp_servers.studio.url="http://x/\\""',
    '-c',
    'mcp_servers.studio.bearer_token_env_var="KELM_CHAT_TOKEN"',
  ])
  expect(args(['My-docs'], ['pets', 'hooks'])).toHaveLength(221)
  expect(() => args(['my.docs'], ['Pets'])).toThrow('a tool server named "my.docs" cannot be switched off')
  expect(() => args([], ['Pets'])).toThrow('a feature named "Pets" cannot be switched off')
})

it('sends pictures ahead of the words, and only a choice that Codex can take', () => {
  const attachments = [{ path: 'a.png', kind: 'image', mediaType: 'image/png', data: 'AA==' }]
  const turn = turnParams('t', 'Hello', { attachments }, { model: 'bad id!', effort: 'ultra' as never })
  expect(turn).toEqual({
    threadId: 't',
    input: [
      { type: 'image', url: 'data:image/png;base64,AA==' },
      { type: 'text', text: expect.stringMatching(/Hello$/) },
    ],
  })
})
