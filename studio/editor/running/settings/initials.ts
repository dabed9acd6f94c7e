import { initialsFrom } from '#libs/letters'
import type { PresenceSession } from '../../together/presence/sessions'

type Names = Pick<PresenceSession, 'firstname' | 'lastname' | 'name'>

export function initialsOf({ firstname, lastname, name }: Names): string {
  const names = firstname && lastname ? [firstname, lastname] : name.split(/\s+/).filter(Boolean)
  return initialsFrom(names) || '??'
}
