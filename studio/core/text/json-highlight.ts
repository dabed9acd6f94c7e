const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' }

// The coloured parts of JSON: texts, keys with their colon, words and numbers.
const TOKENS = /"(?:[^"\\]+|\\.)*":?|\b(?:true|false|null)\b|-?\d[\d.eE+-]*/g
/** Longer texts stay uncoloured: the page would stand still meanwhile, and a pattern can't take many megabytes. */
const MOST_COLOURED = 500_000

function kindOf(token: string): string {
  if (token.startsWith('"')) return token.endsWith(':') ? 'key' : 'text'
  return /\d/.test(token) ? 'number' : 'word'
}

/** JSON text as markup in which keys and values can be coloured; what the text says is never markup itself. */
export function highlightJson(json: string): string {
  const escaped = json.replace(/[&<>]/g, (character) => ESCAPES[character]!)
  if (escaped.length > MOST_COLOURED) return escaped
  return escaped.replace(TOKENS, (token) => `<span class="json-${kindOf(token)}">${token}</span>`)
}
