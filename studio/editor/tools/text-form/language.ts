import { StreamLanguage } from '@codemirror/language'

export interface TokenizerState {
  /** Whether the name of a block or function is expected next. */
  fnName: boolean
}

export interface Token {
  readonly end: number
  /** The name of a standard highlight tag. Null for plain text. */
  readonly style: string | null
}

const set = (words: string) => new Set(words.split(' '))
const KEYWORDS = set(
  'blueprint starter route fn statefn pub flow let if else guard goto on with as group reply call arg via and or not ' +
    'ref macro use props',
)
const ATOMS = set('true false null undefined _')
const METHODS = set('GET POST PUT DELETE PATCH FILE')
const NAMING = set('fn statefn call')
const DIRECTIONS = set('@inonly @outonly')

interface Rule {
  readonly pattern: RegExp
  readonly style: string | null | ((token: string, line: string, at: number) => string)
  /** Whether the rule only applies where a name is expected. */
  readonly isName?: true
  /** Whether a name is expected after the token. Unchanged if left out. */
  readonly next?: boolean | ((token: string, style: string | null) => boolean)
}

function identifierStyle(word: string, line: string, at: number): string {
  if (line.slice(0, at).trimEnd().endsWith('.')) return 'propertyName'
  if (KEYWORDS.has(word)) return 'keyword'
  if (ATOMS.has(word)) return 'atom'
  const after = line.charAt(at + word.length)
  return METHODS.has(word) || (after && '(@{['.includes(after)) ? 'typeName' : 'variableName'
}

/** The rules for tokens. The first one that matches counts. */
const RULES: readonly Rule[] = [
  { pattern: /\s+/y, style: null },
  // A comment with the place of a block, which looks different from people's comments.
  { pattern: /\/\/\s?@xy(?:\s.*)?$/y, style: 'meta' },
  { pattern: /\/\/.*/y, style: 'comment' },
  { pattern: /"(?:\\.?|[^"\\])*"?/y, style: 'string' },
  { pattern: /`[^`]*`?/y, style: 'def', isName: true, next: false },
  { pattern: /`[^`]*`?/y, style: 'variableName', next: false },
  { pattern: /\w+(?:[.-]\w+)*/y, style: 'def', isName: true, next: false },
  { pattern: /-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?/y, style: 'number' },
  { pattern: /->/y, style: 'operator', next: true },
  { pattern: /\$raw(?:out)?/y, style: 'keyword' },
  { pattern: /@[A-Za-z_]\w*/y, style: (token) => (DIRECTIONS.has(token) ? 'keyword' : 'attributeName') },
  { pattern: /@/y, style: 'operator' },
  {
    pattern: /[A-Za-z_]\w*/y,
    style: identifierStyle,
    next: (word, style) => style === 'keyword' && NAMING.has(word),
  },
  { pattern: /[=!<>]=|[=<>?:]/y, style: 'operator' },
  { pattern: /[()[\]{}]/y, style: 'bracket' },
  { pattern: /./suy, style: null },
]

/** Reads the token that begins at a position of the line. */
export function blueprintTokenizer(line: string, at: number, state: TokenizerState): Token {
  for (const { pattern, style, isName, next = state.fnName } of RULES) {
    if (isName && !state.fnName) continue
    pattern.lastIndex = at
    const token = pattern.exec(line)?.[0]
    if (!token) continue
    const own = typeof style === 'function' ? style(token, line, at) : style
    state.fnName = typeof next === 'function' ? next(token, own) : next
    return { end: at + token.length, style: own }
  }
  return { end: line.length, style: null }
}

export const blueprintLanguage = StreamLanguage.define<TokenizerState>({
  name: 'blueprint',
  startState: () => ({ fnName: false }),
  copyState: (state) => ({ ...state }),
  token(stream, state) {
    const { end, style } = blueprintTokenizer(stream.string, stream.pos, state)
    stream.pos = end
    return style
  },
  languageData: { commentTokens: { line: '//' } },
})
