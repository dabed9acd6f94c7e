import type { PresenceSession } from '../presence/sessions'

const LONGEST = 50
const PIN = '_pin_out_'

type Names = Pick<PresenceSession, 'firstname' | 'lastname' | 'name'>

export function initialsOf({ firstname, lastname, name }: Names): string {
  const [first = '??', second] = firstname && lastname ? [firstname, lastname] : name.split(/\s+/).filter(Boolean)
  return (second ? first.slice(0, 1) + second.slice(0, 1) : first.slice(0, 2)).toUpperCase()
}

/** The test values that there are, by the names of their pins. */
export const sharedValues = (simdata: Readonly<Record<string, string>>): { key: string; pin: string; text: string }[] =>
  Object.entries(simdata)
    .filter(([, text]) => text)
    .map(([key, text]) => ({
      key,
      pin: key.includes(PIN) ? key.slice(key.indexOf(PIN) + PIN.length) : key,
      text: text.length > LONGEST ? `${text.slice(0, LONGEST - 3)}...` : text,
    }))
