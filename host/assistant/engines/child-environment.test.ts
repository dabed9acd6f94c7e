import { expect, it } from 'vitest'
import { childEnv } from './child-environment'

it('gives a program the operator, the token and the system, and nothing inherited', () => {
  const parent = { HOME: '/home/op', USER: 'op', TMPDIR: '', PATH: '/evil', ANTHROPIC_BASE_URL: 'http://evil' }
  const system = { PATH: '/usr/bin:/bin:/usr/sbin:/sbin' }
  expect(childEnv(parent, '', 'darwin')).toEqual({ HOME: '/home/op', USER: 'op', ...system, KELM_CHAT_TOKEN: '' })
  const windows = childEnv({ HOME: 'C:\\op', SystemRoot: 'C:\\Windows' }, 'a token', 'win32')
  expect(windows).toMatchObject({ KELM_CHAT_TOKEN: 'a token', windir: 'C:\\Windows' })
  expect(windows).not.toHaveProperty('HOME')
})
