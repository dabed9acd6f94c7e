import { expect, test, vi } from 'vitest'
import { createDeepLinks, resolveDeepLink } from './deep-links'
import { recordingLog } from '../../lib/test-tools'

const IGNORE = { action: 'ignore' }
const to = (action: string, host: string, path: string) => ({ action, host, path })

test.each([
  ['kelm://KNOWN.example/home?x=1#part', to('open', 'known.example', '/home?x=1')],
  ['kelm://known.example', to('open', 'known.example', '/')],
  ['kelm://open.example/home', to('focus', 'open.example', '/home')],
  ['kelm://new.example/home', to('prompt', 'new.example', '/home')],

  ['kelm://SHARE/any/path?x', { action: 'share' }],
  ['kelm://auth/import?payload=old&payload=a%2Bb', { action: 'auth-import', payload: 'a+b' }],
  ['kelm://auth/import?payload=', IGNORE],
  ['kelm://auth/import/?payload=x', IGNORE],
  ['kelm://auth/home', IGNORE],

  ['https://known.example/home', IGNORE],
  ['kelm:///home', IGNORE],
  ['kelm', IGNORE],
  [null, IGNORE],

  // A link must not sign anybody in.
  ['kelm://known.example/access_token/1-x', IGNORE],
  ['kelm://known.example/%61ccess_token/1-x', IGNORE],
  ['kelm://known.example/home?x=1&access_token=1-x', IGNORE],
  ['kelm://known.example/home?%61ccess%5Ftoken=1-x', IGNORE],
  ['kelm://known.example/x\\..\\access_token\\1-x', IGNORE],
  ['kelm://known.example/oauth?code=x&state=y', IGNORE],
  // Nor lead elsewhere than to the cluster that it names, or to a failure.
  ['kelm://known.example/x\\..\\..\\new.example\\home', IGNORE],
  ['kelm://known.example/%E0', IGNORE],
])('%s', (link, decision) => {
  const isKnownHost = vi.fn((host: string) => host === 'known.example' || host === 'open.example')
  expect(resolveDeepLink(link, { isKnownHost, hasWindowFor: (host) => host === 'open.example' })).toEqual(decision)
  if (!('host' in decision)) expect(isKnownHost).not.toHaveBeenCalled()
})

function start() {
  const log = recordingLog()
  const called: unknown[] = []
  const note =
    (what: string) =>
    (...rest: unknown[]) => {
      called.push([what, ...rest])
      return null
    }
  const links = createDeepLinks({
    isKnownHost: (host) => host === 'a.example',
    windows: { hasWindowFor: () => false, focusCluster: note('focus'), openCluster: note('open') },
    onPrompt: note('prompt'),
    onAuthImport: note('import'),
    onShare: note('share'),
    log,
  })
  return { links, called, log }
}

test('of the links that arrive before the windows, the last one waits for them', () => {
  const { links, called } = start()
  links.handle('kelm://a.example/early')
  links.handle('kelm://a.example/late')
  expect(called).toEqual([])
  links.start(['node', 'host.js', 'kelm://a.example/argument'])
  expect(called).toEqual([['open', 'a.example', { route: '/a.example/late' }]])
})

test('a hand-over never shows in the log', () => {
  const { links, called, log } = start()
  links.start(['kelm://auth/import?payload=c2VjcmV0'])
  expect(called).toEqual([['import', 'c2VjcmV0']])
  expect(log.lines).toEqual(['info: deep link carries a session handoff, asking the operator'])
})
