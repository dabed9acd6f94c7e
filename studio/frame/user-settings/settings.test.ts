import type { AboutFacts, UpdateStatus } from '#libs/records'
import { expect, test } from 'vitest'
import { displayNameOf, initialsOf, profileLink, securityHref } from './account-texts'
import { runtimeLine, updateStatusLine, versionLine } from './about-texts'
import { pickSection, settingsSections } from './settings-sections'

test('a browser has no desktop cards, and an old cluster no feedback', () => {
  const cards = (desktop: boolean, feedback: boolean) =>
    settingsSections({ desktop, feedback }).map(({ id, cards }) => `${id}: ${cards.map(({ id }) => id)}`)
  const [account, appearance] = ['account: profile,security', 'appearance: theme,cluster-bar']
  expect(cards(false, true)).toEqual([account, appearance, 'feedback: form', 'about: app,changelog,help'])
  expect(cards(true, false)).toEqual([account, appearance, 'about: app,updates,changelog,logs,help'])
  const withoutFeedback = settingsSections({ desktop: true, feedback: false })
  const asked = ['about', 'feedback', undefined]
  expect(asked.map((id) => pickSection(id, withoutFeedback))).toEqual(['about', 'account', 'account'])
})

test.each([
  [{ firstname: ' ada', lastname: 'Lovelace', username: 'al' }, 'AL', ' ada Lovelace'],
  [{ firstname: 'Ada', lastname: '', username: 'al' }, 'A', 'al'],
  [{ username: ' mirela' }, 'MI', ' mirela'],
  [null, '', ''],
])('%o is %s, %s', (user, initials, name) => expect([initialsOf(user), displayNameOf(user)]).toEqual([initials, name]))

test('the profile needs the user and the host', () => {
  const user = { _meta: { guid: 'g1' } }
  expect([profileLink(user, 'a.example'), profileLink(user, ''), profileLink({}, 'a.example')]).toEqual([
    '/a.example/users/view/g1',
    null,
    null,
  ])
})

test.each([
  ['localhost', 'http://localhost:8000/security'],
  ['10.0.0.5', 'https://10.0.0.5/security'],
  ['http://a.example', 'http://a.example/security'],
  ['httpd.example', 'https://httpd.example/security'],
])('the security page of %s is %s', (host, address) => expect(securityHref(host)).toBe(address))

test('version and system, each with what is known', () => {
  expect(versionLine('3.3.0', '2026-11-10T23:59:00Z')).toBe('Version 3.3.0, built 10 November 2026')
  expect(versionLine('', 'soon')).toBe('Version unknown')
  const facts = { platform: 'darwin', osVersion: null, arch: 'arm64', runtime: '20.20.0' } as AboutFacts
  expect(runtimeLine(facts)).toBe('macOS arm64, Node.js 20.20.0')
  expect(runtimeLine({ ...facts, platform: 'haiku', runtime: null })).toBe('haiku arm64')
})

test.each<[Partial<UpdateStatus> | null, string, string]>([
  [{ state: 'downloading', phase: 'install' }, 'busy', 'Preparing the update to install.'],
  [{ state: 'downloading', version: '2.1.0', percent: 37 }, 'busy', 'Downloading version 2.1.0, 37%.'],
  [{ state: 'downloading', version: '2.1.0', percent: null }, 'busy', 'Downloading version 2.1.0.'],
  [{ state: 'downloaded' }, 'ready', 'An update is ready. Restart to install it, or it installs when you quit.'],
  [{ state: 'error', error: 'No space' }, 'error', 'The last check failed: No space'],
  [{ state: 'error', error: '' }, 'error', 'The last check failed.'],
  [null, 'muted', 'Kelm Studio checks for updates every hour and installs them when you quit.'],
])('%o reads as %s: %s', (status, tone, text) =>
  expect(updateStatusLine(status as UpdateStatus | null)).toMatchObject({ tone, text }),
)
