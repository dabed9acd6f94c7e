const FOLDER = import.meta.env.DEV ? '/node_modules/flag-icons/flags/4x3' : '/static/flags'

/** The address of a flag's picture, for a code such as "NL" or "GB-ENG". */
export const flagSource = (code: string): string =>
  `${FOLDER}/${encodeURIComponent(code.toLowerCase().toWellFormed())}.svg`
