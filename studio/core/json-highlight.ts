const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' }

// A text, a key with its colon, a word or a number.
const TOKENS = /"(?:[^"\\]+|\\.)*":?|\b(?:true|false|null)\b|-?\d[\d.eE+-]*/g

function kindOf(token: string): string {
  if (token.startsWith('"')) return token.endsWith(':') ? 'key' : 'text'
  return /\d/.test(token) ? 'number' : 'word'
}

/** JSON text as markup in which keys and values can be coloured; what the text says is never markup itself. */
export function highlightJson(json: string): string {
  const escaped = json.replace(/[&<>]/g, (character) => ESCAPES[character]!)
  try {
    return escaped.replace(TOKENS, (token) => `<span class="json-${kindOf(token)}">${token}</span>`)
  } catch {
    return escaped // a text of many megabytes is more than a pattern can take
  }
}
