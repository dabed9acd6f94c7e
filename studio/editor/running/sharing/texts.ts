import { beginOf } from '#libs/letters'

const LONGEST = 50
const PIN = '_pin_out_'

/** The test values that aren't empty, with the names of their pins. */
export const sharedValues = (simdata: Readonly<Record<string, string>>): { key: string; pin: string; text: string }[] =>
  Object.entries(simdata)
    .filter(([, text]) => text)
    .map(([key, text]) => ({
      key,
      pin: key.includes(PIN) ? key.slice(key.indexOf(PIN) + PIN.length) : key,
      text: text.length > LONGEST ? `${beginOf(text, LONGEST - 3)}...` : text,
    }))
