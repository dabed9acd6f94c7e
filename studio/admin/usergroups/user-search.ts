import { textOf } from '#libs/values'
import type { Member } from './members'

export const MOST_FOUND = 20

const PARTS = ['username', 'email', 'firstname', 'lastname']
const WHOLE = ['username.keyword', 'email.keyword']

const partOf = (text: string) =>
  PARTS.map((field) => ({ wildcard: { [field]: { value: `*${text}*`, case_insensitive: true } } }))

/**
 * Users of whom the text is a part of a name or address; those who are called just so come first. Of several words each
 * may stand elsewhere, as first and last name do.
 */
export function userSearch(text: string): object {
  const words = text.split(/\s+/).filter(Boolean)
  const each = words.map((word) => ({ bool: { should: partOf(word), minimum_should_match: 1 } }))
  const whole = WHOLE.map((field) => ({ term: { [field]: { value: text, boost: 3 } } }))
  const should = [...partOf(text), ...whole, ...(words.length > 1 ? [{ bool: { must: each } }] : [])]
  return { bool: { should, minimum_should_match: 1 }, limit: MOST_FOUND }
}

/** Where among those found the one is who alone can have been meant, or -1. */
export function indexOfMeant(people: readonly Member[], text: string): number {
  if (people.length === 1) return 0
  // A username may be somebody else's address.
  const isCalled = ({ user }: Member) =>
    [user?.username, user?.email].some((name) => textOf(name).toLowerCase() === text.toLowerCase())
  return people.filter(isCalled).length === 1 ? people.findIndex(isCalled) : -1
}
