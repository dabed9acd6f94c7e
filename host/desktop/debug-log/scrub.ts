/** Longest text of a line; what is longer is cut and says so. */
export const LINE_CHARS = 600
/** The rules see this many times a line's length, so that a page which logs megabytes costs nothing. */
const CUT_AHEAD = 4

const HIDDEN = '[hidden]'
const OTHER_CLUSTER = '[another cluster]'
/** A record's name, which stays readable. A token without its prefix looks the same: earlier rules have to hide it. */
const GUID = /^[0-9a-f]{64}[0-9a-z]{0,8}$/
const CUT_NOTE = /^ \.\.\. \(\d+ more characters\)$/

type Rule = [pattern: RegExp, by: string | ((match: string, ...groups: string[]) => string)]

const SECRET_WORD =
  'token|secret|password|passwd|pwd|authorization|cookie|credential|signature' +
  '|api[_-]?key|access[_-]?key|session[_-]?id|private[_-]?key'
const SECRET_NAME = String.raw`(?<![\w.-])(?=[\w.-]*?(?:${SECRET_WORD}))[\w.-]+`
const BLANKS = String.raw`[^\S\n]*`
/** Between a name and its value, also within JSON that was quoted once more. */
const JOINT = String.raw`\\*["']?${BLANKS}[:=]>?${BLANKS}`
const SCHEME = String.raw`(?:(?:bearer|basic|token|digest)\s+)?`

/**
 * The patterns of secrets, applied in this order, each to the whole line. None may look at a character more than a few
 * times, however long the line: a pattern that starts with a run either starts only where the run does, or takes the
 * run even when the rest does not follow.
 */
const RULES: Rule[] = [
  // Control characters but tab and line feed.
  // oxlint-disable-next-line no-control-regex
  [/[\u0000-\u0008\u000b-\u001f\u007f]/g, ' '],
  // The query of an address; its fragment stays.
  [
    /\b((?:https?|wss?|file|kelm-studio):\/\/[^\s?#"'`<>]*)(\?[^\s#"'`<>]+)?/gi,
    (_, address, query) => (query ? `${address}?${HIDDEN}` : address!),
  ],
  // A token that is part of a path, or that follows the word.
  [/(access(?:_|%5f)token(?:\\?\/|%2f|%3d)|\btoken\s+(?=[0-9a-f]{64}))[^\s"'`<>?#]+/gi, `$1${HIDDEN}`],
  [/\b(Bearer|Basic)\s+[\w.~+/=-]{8,}/g, `$1 ${HIDDEN}`],
  // Signed tokens of three parts.
  [/\beyJ[\w-]{5,}(\.[\w-]{5,}\.[\w-]*)?/g, (run, rest) => (rest ? HIDDEN : run)],
  // Quoted values, blanks included. A text that was cut may lack the closing quote.
  [new RegExp(String.raw`(${SECRET_NAME}${JOINT}(["']))(?:(?!\2)[^\\]|\\[^]?)*(\2?)`, 'gi'), `$1${HIDDEN}$3`],
  [new RegExp(String.raw`(${SECRET_NAME}${JOINT}\\+["'])[^"']*`, 'gi'), `$1${HIDDEN}`],
  // Headers that are secret to the end of their line.
  [
    new RegExp(String.raw`\b((?:(?:set-)?cookie|(?:proxy-)?authorization)${BLANKS}[:=]${BLANKS})[^\n]*`, 'gi'),
    `$1${HIDDEN}`,
  ],
  // Any other value of a secret name, lists and records included.
  [
    new RegExp(
      String.raw`(${SECRET_NAME}${JOINT}\\*["']?)${SCHEME}` +
        String.raw`(?:\[hidden\]|[[{](?:\[hidden\]|[^\]}\n])*|[^\s"'${'`'},;&}\])]+)`,
      'gi',
    ),
    `$1${HIDDEN}`,
  ],
  [/(?<![\w.%+-])[\w.%+-]+@[a-z0-9.-]+\.[a-z]{2,}/gi, '[email]'],
]

const escapeForPattern = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|/-]/g, String.raw`\$&`)

/** Matches a host as a whole name: not as the tail of a longer one, but also before a full stop. */
export const hostPattern = (host: string): RegExp =>
  new RegExp(`(?<![a-z0-9.-])${escapeForPattern(host)}(?![a-z0-9-])`, 'gi')

/** Matches the home folder in any spelling of its separators: error stacks and quoted texts have their own. */
const homePattern = (home: string): RegExp => {
  const parts = home.replace(/[\\/]+$/, '').split(/(?!^)[\\/]/)
  return new RegExp(String.raw`${parts.map(escapeForPattern).join(String.raw`[\\/]{1,2}`)}(?=[\\/\s"'):,]|$)`, 'gi')
}

/** Hides a long run that looks like a key. The name of a record, and a run of letters or digits alone, is none. */
export const hideOpaque = (run: string): string =>
  GUID.test(run) || !/\d/.test(run) || !/[a-z]/i.test(run) ? run : HIDDEN

export interface ScrubOptions {
  home?: string
  /** The clusters that this text must not name; a longer name before one that it begins with. */
  hosts?: readonly string[]
  lineChars?: number
}

/** Makes the function that hides secrets, the home folder and other clusters' names in a line. */
export function createScrubber(options: ScrubOptions): (line: string) => string {
  const { home = '', hosts = [], lineChars = LINE_CHARS } = options
  const rules: Rule[] = [
    ...RULES,
    ...(home.length > 1 ? [[homePattern(home), '~'] satisfies Rule] : []),
    ...hosts.filter(Boolean).map((host): Rule => [hostPattern(host), OTHER_CLUSTER]),
    [/[\w+=-]{32,}/g, hideOpaque],
  ]
  const hide = (text: string): string =>
    rules.reduce((line, [pattern, by]) => line.replace(pattern, by as string), text)

  return (line) => {
    // A line that was cut before keeps its first count.
    const note = line.slice(lineChars)
    if (CUT_NOTE.test(note)) return hide(line.slice(0, lineChars)) + note

    const most = lineChars * CUT_AHEAD
    const long = line.length > most
    // Half a key looks like none, so what the cut leaves of a word is hidden.
    const hidden = hide(long ? line.slice(0, most).replace(/(?<![\w+=-])[\w+=-]+$/, HIDDEN) : line)
    if (hidden.length <= lineChars) return hidden
    const length = long ? Math.max(hidden.length, line.length) : hidden.length
    return `${hidden.slice(0, lineChars)} ... (${length - lineChars} more characters)`
  }
}

export const scrubLine = (line: unknown, options: ScrubOptions = {}): string =>
  createScrubber(options)(String(line ?? ''))
