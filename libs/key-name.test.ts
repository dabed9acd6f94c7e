import { expect, it } from 'vitest'
import { keyName } from './key-name'

it.each([
  ['Z', 'KeyZ', 'z'],
  // On a layout that moves Latin letters, the letter counts and not its place.
  ['z', 'KeyY', 'z'],
  ['я', 'KeyZ', 'z'],
  ['Σ', 'KeyS', 's'],
  ['б', 'Comma', ','],
  ['ж', 'Semicolon', 'ж'],
  // Written with AltGr.
  ['µ', 'KeyM', 'µ'],
  ['€', 'KeyE', '€'],
  ['ę', 'KeyE', 'ę'],
  ['Enter', 'Enter', 'enter'],
])('%s of %s is the key %s', (key, code, name) => expect(keyName({ key, code })).toBe(name))
