import type { Done, Fields, News } from './deeds'

export interface Entry extends Done {
  who: string
  kind: string
}

export interface Heard extends News {
  who: string
  time: number
  isTakenBack?: boolean
}

export function noteNews(heard: Heard[], who: string, news: News | string): void {
  const id = typeof news === 'string' ? news : news.id
  const earlier = heard.filter((one) => id !== undefined && one.who === who && one.id === id)
  for (const one of earlier) one.isTakenBack = true
  if (typeof news === 'string') return
  // One that is shown again names only what is still lost.
  const left = earlier.flatMap(({ dropped = [] }) => dropped.filter(({ was }) => was && news.text.includes(`“${was}”`)))
  heard.push({ ...news, dropped: [...(news.dropped ?? []), ...left], who, time: Date.now() })
}

export type Fault = readonly [guid: string, text: string]

/**
 * What was lost without a word, and words of losses that didn't happen. Only clear cases: a value may go when somebody
 * who saw it changed it, when its author reset it or went back to a snapshot, and when its author heard of it.
 */
export function judge(log: readonly Entry[], heard: readonly Heard[], last: Fields): Fault[] {
  const changes = log.flatMap(({ changes, who, time, kind }) =>
    changes.map((change) => ({ ...change, who, time, kind })),
  )
  const lost = changes.flatMap(({ field, before, after, who, time, kind }, at): Fault[] => {
    const [guid = '', name = ''] = field.split(/ (.*)/)
    const isText = /^(?:title|text)$/.test(name) && after !== undefined
    const others = changes.filter((one, place) => one.field === field && place !== at)
    // To undo gives back what a colleague may have replaced before.
    const isSeen = others.some((one) => one.before === after && (one.who !== who || one.time >= time))
    if (last[field] === after || isSeen || others.some((one) => one.after === after && one.time >= time)) return []
    // Who undoes a removal brings back texts of others.
    if (isText && !after.startsWith(who)) return []
    const since = log.filter((one) => one.time >= time)
    const isGivenUp = ({ kind, drafts }: Entry) => kind === 'restore' || (kind === 'reset' && drafts.includes(guid))
    if (since.some((one) => one.who === who && isGivenUp(one))) return []
    // A wire also goes with the block at its other end.
    const isAbout = ({ text, dropped = [] }: Heard) =>
      text.includes(`“${after}”`) ||
      dropped.some((one) => one.guid === guid || after?.startsWith(one.guid)) ||
      // A removal that gave way, and an undo that did.
      (after === undefined && text.endsWith('which you had removed. It stays.')) ||
      (kind === 'undo' && text.startsWith('Some of it was changed since'))
    if (heard.some((one) => one.who === who && one.time >= time && isAbout(one))) return []
    // Of a removed block its author hears that, and no texts.
    const gone = heard.filter(
      (one) => one.who === who && one.guid === guid && /-> (?:removed|undefined)/.test(one.text),
    )
    const isAboutRemoval = (one: Heard) => one.who === who && !one.guid && / removed “/.test(one.text)
    if (gone.some(({ time }) => heard.some((one) => isAboutRemoval(one) && one.time > time - 100))) return []
    // What was done before an earlier page ended is known from the drafts alone.
    const isRestored = since.some(({ kind }) => kind === 'restore')
    if (isRestored && since.some((one) => one.who === who && /reload|crash/.test(one.kind))) return []
    // Two people may move, wire or remove the same block at the same time without a word.
    const isShared = changes.some((one) => one.who !== who && one.field.startsWith(guid))
    if (!isText && (isShared || isRestored)) return []
    return [[guid, `${name} is ${last[field]}: ${who} made it ${after} of ${before}, and wasn't told`]]
  })
  const untrue = heard.flatMap(({ who, time, text, dropped = [], isTakenBack }) =>
    dropped.flatMap(({ guid, was }): Fault[] => {
      const set = changes.filter(({ field, after }) => after === was && field.startsWith(guid))
      // The texts from before the first deed aren't in the log.
      if (!was || isTakenBack || was.startsWith('Text ')) return []
      // A text that takes long to type is written before it is whole.
      const hasBegun = changes.some(
        (one) => one.who === who && one.field.startsWith(guid) && one.after?.startsWith(was),
      )
      if (!hasBegun) return [[guid, `${who} never wrote “${was}”, but heard: ${text}`]]
      const stands = set.some(({ field }) => last[field] === was) && set.every((one) => one.time < time)
      return stands ? [[guid, `“${was}” stands, but ${who} heard: ${text}`]] : []
    }),
  )
  return [...lost, ...untrue]
}

/** Where somebody sees something else than the cluster has stored. */
export function differing(who: string, shown: Fields, last: Fields): Fault[] {
  const fields = Object.keys({ ...last, ...shown }).filter((field) => shown[field] !== last[field])
  return fields.map((field) => [field.split(' ')[0]!, `${who} sees ${shown[field]}, not ${last[field]}`])
}

/** For each block with faults these, and how it came to them. */
export function findingsOf(
  seed: number,
  faults: readonly Fault[],
  log: readonly Entry[],
  heard: readonly Heard[],
): string[] {
  return [...new Set(faults.map(([guid]) => guid))].map((guid) => {
    const texts = faults.flatMap(([one, text]) => (one === guid ? [`! ${text}`] : []))
    const all = [`Seed ${seed}, block ${guid}`, ...texts, storyOf(guid, log, heard)].join('\n')
    return all.replace(/\b([0-9a-f]{5})[0-9a-f]{59}\w+/g, '$1')
  })
}

/** All that was done to the block, and what each operator saw of it. */
function storyOf(guid: string, log: readonly Entry[], heard: readonly Heard[]): string {
  const isAbout = ({ kind, changes, drafts }: Entry) =>
    /reload|crash|restore|timeline/.test(kind) ||
    (/save|reset/.test(kind) && drafts.includes(guid)) ||
    changes.some(({ field }) => field.startsWith(guid))
  const seen = heard.filter((one) => (one.guid ?? guid) === guid)
  const lines = [
    ...log.filter(isAbout).map(({ time, who, kind }) => ({ time, line: `${who}: ${kind}` })),
    ...seen.map(({ time, who, text, isTakenBack }) => {
      return { time, line: `    ${who} ${isTakenBack ? 'saw for a while' : 'sees'} ${text}` }
    }),
  ].toSorted((one, other) => one.time - other.time)
  return lines.map(({ time, line }) => `${((time - log[0]!.time) / 1000).toFixed(2).padStart(7)} ${line}`).join('\n')
}
