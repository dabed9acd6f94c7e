import { expect, test } from 'vitest'
import { clampToDisplays, createWindowState } from './window-state'

const screens = [
  { x: 0, y: 30, width: 1920, height: 1050 },
  { x: 1920, y: 0, width: 1280, height: 800 },
]
const defaults = { width: 1600, height: 1000 }
const rect = (x: number, y: number, width = 1200, height = 700) => ({ x, y, width, height })

test.each([
  ['a reachable place', rect(100, 100), rect(100, 100)],
  ['a place on the second screen, shrunk to it', rect(2000, 50, 1600, 1000), rect(2000, 50, 1280, 800)],
  ['a screen that is gone', rect(4000, 100), defaults],
  ['a corner too close to the edge', rect(3150, 100), defaults],
  ['a title bar above the screen', rect(100, 0), defaults],
  ['nothing saved', null, defaults],
])('%s', (_, saved, expected) => {
  expect(clampToDisplays(saved, screens, defaults)).toEqual(expected)
})

test('what the file holds is checked before it is used', () => {
  const document: Record<string, unknown> = {
    good: { bounds: rect(1, 2), route: '/good/home', savedAt: 1 },
    token: { bounds: null, route: '/token/access_token/1-x' },
    edited: { bounds: { x: '1' }, route: '@evil.example/' },
  }
  const state = createWindowState({ file: { read: () => document, write: () => true } })
  expect(state.get('good')).toEqual({ bounds: rect(1, 2), route: '/good/home' })
  expect(state.get('token')).toEqual({ bounds: null, route: null })
  expect(state.get('edited')).toEqual({ bounds: null, route: null })
  expect(state.get('constructor')).toBeNull()
})
