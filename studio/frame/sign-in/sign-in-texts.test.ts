import { expect, it } from 'vitest'
import { TooLongError } from '#libs/read-text'
import { NoAnswerError } from '#core/cluster/cluster-rest'
import { routeHostFromPath, signInErrorText, tokenReturnErrorText } from './sign-in-texts'

it.each([
  [
    new Error('NetworkError when attempting'),
    'Could not reach this cluster. Check the node and network, then try again.',
  ],
  [new NoAnswerError(), 'Could not reach this cluster. Check the node and network, then try again.'],
  [new Error('TOKEN_EXPIRED'), 'This session has expired. Sign in again to continue.'],
  [new Error('Unexpected token <'), 'This cluster answered in a way Kelm Studio could not read.'],
  [new TooLongError(), 'This cluster answered in a way Kelm Studio could not read.'],
  [new Error('SCOPE_ACCESS_FORBIDDEN'), 'Scope access forbidden.'],
  [new Error(' Out of order '), 'Out of order'],
  [undefined, 'Could not sign in. Try again.'],
])('says %s in a sentence', (error, sentence) => expect(signInErrorText(error)).toBe(sentence))

it.each([
  ['INVALID_ACCESS_TOKEN', 'This sign-in link has expired or is no longer valid. Sign in again to continue.'],
  ['Load failed', 'Could not reach the cluster to finish signing in. Check your connection and try again.'],
  ['timed out', 'Signing in did not work. Try again.'],
])('says why a returned token did not work: %s', (message, sentence) =>
  expect(tokenReturnErrorText(new Error(message))).toBe(sentence),
)

it.each([
  ['/Kelm.example/home', 'Kelm.example'],
  ['/', ''],
  ['/-kelm/home', ''],
  ['/a%2Fb/home', ''],
  ['/%/home', ''],
])('reads the cluster of the address %s', (path, host) => expect(routeHostFromPath(path)).toBe(host))
