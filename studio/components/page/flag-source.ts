const FOLDER = import.meta.env.DEV ? '/node_modules/flag-icons/flags/4x3' : '/static/flags'

/** Where the picture of a flag lies, for a code such as "NL" or "GB-ENG". */
export const flagSource = (code: string): string =>
  `${FOLDER}/${encodeURIComponent(code.toLowerCase().toWellFormed())}.svg`
