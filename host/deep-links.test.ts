import { expect, test, vi } from 'vitest'
import { createDeepLinks, resolveDeepLink } from './deep-links'

const questions = {
  isKnownHost: (host: string) => host === 'known.example' || host === 'open.example',
  hasWindowFor: (host: string) => host === 'open.example',
}

test.each([
  ['kelm://KNOWN.example/home?x=1', { action: 'open', host: 'known.example', path: '/home?x=1' }],
  ['kelm://known.example', { action: 'open', host: 'known.example', path: '/' }],
  ['kelm://open.example/home', { action: 'focus', host: 'open.example', path: '/home' }],
  ['kelm://new.example/home', { action: 'prompt', host: 'new.example', path: '/home' }],
  ['kelm://known.example/access_token/1-x', { action: 'ignore' }],
  ['kelm://auth/import?payload=x', { action: 'ignore' }],
  ['https://known.example/home', { action: 'ignore' }],
  ['kelm:///home', { action: 'ignore' }],
])('%s', (link, action) => {
  expect(resolveDeepLink(link, questions)).toEqual(action)
})

test('a link that arrives before the windows waits for them', () => {
  const windows = { hasWindowFor: () => false, focusCluster: vi.fn(), openCluster: vi.fn() }
  const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() }
  const links = createDeepLinks({ isKnownHost: () => true, windows, onPrompt: vi.fn(), log })
  links.handle('kelm://a.example/early')
  links.handle('kelm://a.example/late')
  expect(windows.openCluster).not.toHaveBeenCalled()
  links.start(['node', 'host.js', 'kelm://a.example/argument'])
  expect(windows.openCluster.mock.calls).toEqual([['a.example', { route: '/a.example/late' }]])
})
