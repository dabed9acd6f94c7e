import { isObject, jsonIn } from '#libs/values'

/** A text that may hold `auth`. JSON can write any letter as a code. */
const MAY_HOLD_AUTH = /auth|\\u/i

/**
 * Removes the session of whoever made a job, which travels in the job's input as `auth`: no page shows it. It is
 * removed at any depth, since one input can carry another, also as a text.
 */
export function withoutAuth(input: unknown): unknown {
  if (typeof input === 'string') return textWithoutAuth(input)
  if (Array.isArray(input)) return input.map(withoutAuth)
  if (!isObject(input)) return input
  const kept = Object.entries(input).filter(([name]) => name !== 'auth')
  return Object.fromEntries(kept.map(([name, value]) => [name, withoutAuth(value)]))
}

function textWithoutAuth(text: string): string {
  const input = MAY_HOLD_AUTH.test(text) ? jsonIn(text) : undefined
  if (input === undefined) return text
  const kept = JSON.stringify(withoutAuth(input))
  return kept === JSON.stringify(input) ? text : kept
}

/** Removes the session from a whole input in text form. A text that breaks off, and is no JSON, ends before it. */
export function storedWithoutAuth(text: string): string {
  const isBroken = MAY_HOLD_AUTH.test(text) && jsonIn(text) === undefined
  return isBroken ? text.replace(/["']?auth["']?\s*[:=].*/is, '…') : textWithoutAuth(text)
}
