import type { AboutFacts, DebugLogReport } from '#libs/records'
import type { DebugLogEntry } from './debug-log'
import { createScrubber, hostPattern } from './scrub'

/** Budget of the lines; the header comes on top. */
const REPORT_CHARS = 120_000

/** Modules that handle no cluster's data: their lines go into every report, unless they name another cluster. */
const APP_SCOPES = new Set([
  'updater',
  'window-state',
  'window-manager',
  'menu',
  'tray',
  'settings',
  'icon',
  'health',
  'debug-log',
  'engine-tools',
  'cors',
  'websocket-origin',
  'vault',
  'cluster-registry',
  'cluster-probe',
  'deep-links',
  'handoff',
])

/** Does the line belong into the report about `own`? `others`: the names of all other clusters. */
export function belongsTo(entry: DebugLogEntry, own: string | null, others: readonly RegExp[]): boolean {
  const { host, scope, text } = entry
  const names = (cluster: RegExp): boolean => text.search(cluster) >= 0
  if (host !== null) return host === own
  if (others.some(names)) return false
  return APP_SCOPES.has(scope) || (own !== null && names(hostPattern(own)))
}

export function aboutLines(about: AboutFacts): string[] {
  const { version, packaged, platform, osVersion, arch, runtime, webEngine, scriptEngine } = about
  const system = [platform, osVersion, arch].filter(Boolean).join(' ')
  const engines = Object.entries({ Node: runtime, Chromium: webEngine, V8: scriptEngine })
    .filter(([, number]) => number)
    .map((part) => part.join(' '))
    .join(', ')
  return [
    `Kelm Studio ${version || 'unknown'}, ${packaged ? 'release' : 'development'} build`,
    ...(system ? [`System: ${system}`] : []),
    ...(engines ? [`Runtime: ${engines}`] : []),
  ]
}

/** The log as one cluster may see it: its own lines and the application's, the newest that fit. */
export function buildReport({
  entries,
  about,
  home,
  host = null,
  hosts = [],
  trimmed = false,
  now = Date.now,
}: {
  entries: readonly DebugLogEntry[]
  about?: AboutFacts
  home?: string
  host?: string | null
  hosts?: readonly string[]
  trimmed?: boolean
  now?(): number
}): DebugLogReport {
  const own = host?.toLowerCase() ?? null
  const others = [...new Set(hosts.map((other) => other.toLowerCase()))]
    .filter((other) => other && other !== own)
    // A longer name first: a shorter one also matches at its beginning.
    .toSorted((a, b) => b.length - a.length)
  const patterns = others.map(hostPattern)
  const scrub = createScrubber({ home, hosts: others })

  const kept: string[] = []
  let chars = 0
  let withheld = 0
  let newestOnly = trimmed
  for (const entry of entries.toReversed()) {
    if (!belongsTo(entry, own, patterns)) {
      withheld++
      continue
    }
    const line = `${entry.at} [${entry.scope}:${entry.level}] ${scrub(entry.text)}`
    if (chars + line.length + 1 > REPORT_CHARS) {
      newestOnly = true
      break
    }
    kept.push(line)
    chars += line.length + 1
  }

  const count = `${kept.length} ${kept.length === 1 ? 'line' : 'lines'}`
  const header = [
    'Kelm Studio debug log',
    ...(about ? aboutLines(about) : []),
    `Made ${new Date(now()).toISOString()}, ${count}${newestOnly ? ', the newest only' : ''}`,
    `Only this cluster's lines and the app's own${withheld ? ` (${withheld} left out)` : ''}. Credentials, e-mail ` +
      "addresses, query strings, the home folder and other clusters' names are hidden.",
  ]
  const text = [...header, '', ...kept.toReversed(), ''].join('\n')
  return { text, lines: kept.length, chars: text.length, empty: kept.length === 0, withheld }
}

/** The name of the saved file. It holds no host or account, since the file may be sent anywhere. */
export function saveName(date: Date): string {
  const [day, time] = date.toISOString().split('T')
  return `Kelm-Studio-log-${day}-${time!.slice(0, 5).replace(':', '')}.txt`
}
