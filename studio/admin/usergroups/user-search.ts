import { textOf } from '#libs/values'
import type { Member } from './members'

export const MOST_FOUND = 20

const PARTS = ['username', 'email', 'firstname', 'lastname']
const WHOLE = ['username.keyword', 'email.keyword']

const partOf = (text: string) =>
  PARTS.map((field) => ({ wildcard: { [field]: { value: `*${text}*`, case_insensitive: true } } }))

/**
 * The search for users whose name or address holds the text. Those who are called exactly so come first. Of several
 * words each may stand elsewhere, as first and last name do.
 */
export function userSearch(text: string): object {
  const words = text.split(/\s+/).filter(Boolean)
  const each = words.map((word) => ({ bool: { should: partOf(word), minimum_should_match: 1 } }))
  const whole = WHOLE.map((field) => ({ term: { [field]: { value: text, boost: 3 } } }))
  const should = [...partOf(text), ...whole, ...(words.length > 1 ? [{ bool: { must: each } }] : [])]
  return { bool: { should, minimum_should_match: 1 }, limit: MOST_FOUND }
}

/** The index of the only person found who can have been meant, or -1. */
export function indexOfMeant(people: readonly Member[], text: string): number {
  if (people.length === 1) return 0
  // A username may be somebody else's address.
  const isCalled = ({ user }: Member) =>
    [user?.username, user?.email].some((name) => textOf(name).toLowerCase() === text.toLowerCase())
  return people.filter(isCalled).length === 1 ? people.findIndex(isCalled) : -1
}
