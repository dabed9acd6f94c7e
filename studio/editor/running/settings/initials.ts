import type { PresenceSession } from '../../presence/sessions'

type Names = Pick<PresenceSession, 'firstname' | 'lastname' | 'name'>

export function initialsOf({ firstname, lastname, name }: Names): string {
  const [first = '??', second] = firstname && lastname ? [firstname, lastname] : name.split(/\s+/).filter(Boolean)
  return (second ? first.slice(0, 1) + second.slice(0, 1) : first.slice(0, 2)).toUpperCase()
}
