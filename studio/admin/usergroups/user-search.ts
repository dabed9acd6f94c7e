export const MOST_FOUND = 20

const PARTS = ['username', 'email', 'firstname', 'lastname']
const WHOLE = ['username.keyword', 'email.keyword']

/** Users of whom the text is a part of a name or address; those who are called just so come first. */
export function userSearch(text: string): object {
  const parts = PARTS.map((field) => ({ wildcard: { [field]: { value: `*${text}*`, case_insensitive: true } } }))
  const whole = WHOLE.map((field) => ({ term: { [field]: { value: text, boost: 3 } } }))
  return { bool: { should: [...parts, ...whole], minimum_should_match: 1 }, limit: MOST_FOUND }
}
