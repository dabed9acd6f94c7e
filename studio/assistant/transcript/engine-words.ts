/*
 * Turns codes, counts and times from a conversation into the English that the panel shows. Engine
 * ids and error codes are looked up in tables as own keys, with a general wording for whatever is
 * unknown, so odd input still gives a sentence. Reset times come in seconds since the epoch, `now`
 * in milliseconds, and each function that compares them converts first. The summaries return an
 * empty string when there is nothing reliable to say.
 */
import { isObject } from '#libs/values'
import { itemNameIn, versionIn } from './fields'
import type { Item, Transcript } from './items'

/** What the panel calls an engine. */
interface EngineWords {
  /** The service that the operator signs in to and pays for. */
  name: string
  /** The program, where something is said of what it did. */
  program: string
  /** The product that gets installed. */
  cli: string
  /** The file that is run. */
  binary: string
  company: string
  /**
   * A whole sentence, shown as it stands.
   */
  plan: string
}

/**
 * `as const satisfies` checks each entry against EngineWords yet keeps the exact keys and texts in
 * the type.
 */
export const ENGINE_WORDS = {
  claude: {
    name: 'Claude',
    program: 'Claude',
    cli: 'Claude Code',
    binary: 'claude',
    company: 'Anthropic',
    plan: 'You need a Claude Pro, Max, Team or Enterprise plan.',
  },
  codex: {
    name: 'ChatGPT',
    program: 'Codex',
    cli: 'Codex',
    binary: 'codex',
    company: 'OpenAI',
    plan: 'You need a ChatGPT plan that includes Codex.',
  },
} as const satisfies Record<string, EngineWords>

/**
 * Anything but an own key of the table gets Claude's words, null and inherited names such as
 * 'toString' included.
 */
export const engineWords = (id: unknown): EngineWords =>
  typeof id === 'string' && Object.hasOwn(ENGINE_WORDS, id)
    ? ENGINE_WORDS[id as keyof typeof ENGINE_WORDS]
    : ENGINE_WORDS.claude

/**
 * The version appears only in the form 1.2.3; 'latest' or null leaves the bare program name.
 */
export const programWithVersion = ({ program }: Pick<EngineWords, 'program'>, version: unknown): string =>
  versionIn(version) ? `${program} ${version}` : program

/**
 * The fields of an error item, all optional, so that such an item can be passed as it is.
 */
interface ErrorOptions extends Partial<Omit<Item<'error'>, 'kind' | 'key' | 'revision' | 'code'>> {
  cluster?: string
  engine?: string | null
  /**
   * In milliseconds, unlike `resetsAt`.
   */
  now?: number
}

/**
 * One sentence builder per error code. Each gets the engine's words and options in which `cluster`
 * and `now` are already filled in.
 */
const ERRORS: Readonly<
  Record<string, (words: EngineWords, options: ErrorOptions & { cluster: string; now: number }) => string>
> = {
  'engine-new-tool': (words, { version, item, soon }) =>
    `${programWithVersion(words, version)} tried a tool Kelm Studio hasn't checked yet` +
    `${itemNameIn(item) ? ` (${item})` : ''}, so this answer was stopped. ` +
    (soon ? 'New tools are usually cleared within a few hours.' : 'It stays off until Kelm Studio has checked it.'),
  'engine-new-request': (words, { version }) =>
    `${programWithVersion(words, version)} asked for something Kelm Studio hasn't checked yet, so it was turned down. ` +
    'The assistant carries on without it.',
  'signed-out': ({ name }) => `You're signed out of ${name}. Sign in to continue.`,
  // `resetsAt` is null when the reset time isn't known; the second sentence is then left out.
  limit: ({ name }, { resetsAt, now }) =>
    `Your ${name} plan has reached its limit for now.` +
    (typeof resetsAt === 'number' ? ` ${resetSentence(resetsAt, now)}` : ''),
  busy: ({ name }) =>
    `${name} is busy right now, so this did not finish. Nothing is wrong on your side. Send your message again in a moment.`,
  'engine-unchecked': ({ program }) =>
    `${program} did not start the way Kelm Studio requires, so this conversation was stopped. ` +
    `Updating ${program} or Kelm Studio usually fixes this.`,
  'queue-full': () => 'Five messages are already queued. Wait for one to start, then resend this message.',
  'too-many': () =>
    'Four conversations are already working on this cluster. Wait for one to finish, or stop one, then send this again.',
  unreachable: (_words, { cluster }) => `Can't reach ${cluster}. Check that it's running.`,
}

export function errorSentence(code: unknown, options: ErrorOptions = {}): string {
  // These defaults replace undefined only. A null engine passes through, and engineWords settles
  // it.
  const { cluster = 'the cluster', engine = 'claude', now = Date.now() } = options
  // The own-key check keeps a code like 'constructor' from reaching an inherited function.
  // `cluster` and `now` come after the spread, otherwise an explicit undefined in `options` would
  // overwrite their defaults.
  return typeof code === 'string' && Object.hasOwn(ERRORS, code)
    ? ERRORS[code]!(engineWords(engine), { ...options, cluster, now })
    : 'The assistant stopped unexpectedly. Send your message again to continue.'
}

export function newFeaturesSentence({
  engine = 'codex',
  version = null,
  count = 0,
  kept = 0,
  state = 'off',
}: Partial<Pick<Item<'new-features'>, 'version' | 'count' | 'kept' | 'state'>> & {
  engine?: string | null
} = {}): string {
  const words = engineWords(engine)
  // `kept` counts here, not `count`: the features left on may be fewer than those that arrived.
  if (state === 'kept')
    return `${kept} new feature${kept === 1 ? ' is' : 's are'} on in this conversation from your next message.`
  if (state === 'dismissed') return `The new ${words.program} features stay off until Kelm Studio has checked them.`
  // Noun, verb and pronoun must agree with the count, so the singular and plural halves are chosen
  // whole.
  const features = count === 1 ? 'feature. Kelm Studio switched it off' : 'features. Kelm Studio switched them off'
  return `${programWithVersion(words, version)} brought ${count} new ${features} until ${
    count === 1 ? 'it is' : 'they are'
  } checked.`
}

const MINUTES = { day: 1440, week: 10_080 }

/**
 * A window of 300 minutes is a session, 1440 or more a day, 10,080 or more a week. Null becomes 0
 * and unreadable text NaN; both fail the two comparisons and end as 'session limit'.
 */
export const limitWindowName = (windowMins: unknown): string => {
  const minutes = Number(windowMins)
  return minutes >= MINUTES.week ? 'weekly limit' : minutes >= MINUTES.day ? 'daily limit' : 'session limit'
}

export function resetsInText(resetsAt: number, now: number): string {
  // Seconds become milliseconds before subtracting, then the difference is rounded to whole
  // minutes.
  const minutes = Math.round((resetsAt * 1000 - now) / 60_000)
  // Written as a negation so that NaN lands here too, along with past times and anything that
  // rounds to 0, such as 0.4 minutes.
  if (!(minutes >= 1 && Number.isFinite(minutes))) return 'less than a minute'
  // From one day on, minutes are dropped: 1500 gives 1 day and a remainder of 60, hence '1 day 1
  // hr'. Below that, 125 gives '2 hr 5 min'.
  const days = Math.floor(minutes / MINUTES.day)
  const hours = Math.floor((minutes % MINUTES.day) / 60)
  if (days) return `${days} day${days === 1 ? '' : 's'}${hours ? ` ${hours} hr` : ''}`
  const rest = minutes % 60
  return hours ? `${hours} hr${rest ? ` ${rest} min` : ''}` : `${rest} min`
}

/**
 * Below 24 hours a clock time can't come round twice, so the time alone is clear even past
 * midnight.
 */
const SAME_DAY_MS = 20 * 60 * 60 * 1000

/** In the computer's own locale. */
export function resetSentence(resetsAt: number, now: number): string {
  const reset = new Date(resetsAt * 1000)
  const time = reset.toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' })
  if (reset.getTime() - now < SAME_DAY_MS) return `It resets at ${time}.`
  const date = reset.toLocaleDateString(undefined, { weekday: 'short', day: 'numeric', month: 'short' })
  return `It resets on ${date} at ${time}.`
}

/** How much of the account's limit is used; empty when unknown, or when the limit has begun anew since. */
export function limitSummary(limit: Transcript['limit'], now = Date.now()): string {
  if (!isObject(limit) || !Number.isFinite(limit.percent)) return ''
  const { percent, resetsAt, windowMins } = limit
  const resets = Number.isFinite(resetsAt)
  // Once the reset has passed, the percentage belongs to the previous window and would mislead.
  if (resets && resetsAt! * 1000 <= now) return ''
  // Rounded, then held within 0 to 100, whatever the engine reports.
  const used = `${Math.min(100, Math.max(0, Math.round(percent)))}% of ${limitWindowName(windowMins)}`
  return resets ? `${used} · Resets in ${resetsInText(resetsAt!, now)}` : used
}

/**
 * Rounds to one decimal, and String drops a trailing zero: 1500 gives '1.5k', 200,000 gives
 * '200k'. Negative and non-finite counts give '0'.
 */
export function tokenCountText(count: number): string {
  if (!(count >= 0 && Number.isFinite(count))) return '0'
  const short = (unit: number) => String(Math.round((count / unit) * 10) / 10)
  if (count >= 1_000_000) return `${short(1_000_000)}M`
  return count >= 1000 ? `${short(1000)}k` : String(Math.round(count))
}

export function contextSummary(engine: Transcript['engine']): string {
  // A null here covers a missing engine as well, which is what makes the `engine!` below sound.
  const percent = contextPercent({ engine })
  return percent === null
    ? ''
    : `Context ${tokenCountText(engine!.used)} / ${tokenCountText(engine!.window)} (${percent}%)`
}

/** How full the engine's context is; null: unknown. */
export function contextPercent({ engine }: Pick<Transcript, 'engine'>): number | null {
  // Both numbers are 0 until they are known, so 0 means unknown, not empty. The check also rules
  // out a division by zero.
  if (!engine || !(engine.used > 0 && engine.window > 0)) return null
  return Math.min(100, Math.round((engine.used / engine.window) * 100))
}

export function workDurationText(ms: unknown): string {
  if (!Number.isFinite(ms) || (ms as number) < 0) return ''
  // Rounding to seconds comes before the split into units, so 59,600 ms becomes 60 s and reads '1
  // min', not '60 s'.
  const seconds = Math.round((ms as number) / 1000)
  const minutes = Math.floor(seconds / 60)
  const hours = Math.floor(minutes / 60)
  // At most two units are shown, and a zero remainder is left out. 3,661,000 ms is 61 minutes, so
  // '1 h 1 min'; the last second is dropped.
  const [whole, unit, rest, restUnit] = hours
    ? [hours, 'h', minutes % 60, 'min']
    : minutes
      ? [minutes, 'min', seconds % 60, 's']
      : [seconds, 's', 0, '']
  return `${whole} ${unit}${rest ? ` ${rest} ${restUnit}` : ''}`
}

/** Said of a publish that the cluster couldn't check itself. `version`: of the cluster's core. */
export function uncheckedPublishNote(version: unknown): string {
  // A blank version counts as unknown, and a known one is shown without surrounding spaces.
  const known = typeof version === 'string' && version.trim()
  return (
    `The current version of Kelm Core${known ? ` (${known})` : ''} doesn't support checked publishing yet. ` +
    'Kelm Studio compared the draft itself just before it went live.'
  )
}
