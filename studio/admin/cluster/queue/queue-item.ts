import { address } from '#components/format/address'
import { numberOf, valueAt, type Row } from '#components/format/row'
import { isObject, jsonIn, textOf } from '#libs/values'
import { storedWithoutAuth, withoutAuth } from '../without-auth'

/** A job as the cluster sent it; any field may be missing. */
export interface QueueItem extends Row {
  /** The job's input as stored. */
  raw_payload?: unknown
  /** The job's input, parsed. */
  payload?: unknown
}

const INDENT = 4

/**
 * The job without the session of whoever made it. Lists hand over thousands of jobs every few seconds, so the stored
 * text is only searched when somebody looks at it.
 */
export function hideAuth(item: QueueItem): QueueItem {
  const { payload, raw_payload } = item
  const shown: QueueItem = payload ? { ...item, payload: withoutAuth(payload) } : item
  if (typeof raw_payload !== 'string') return shown
  return {
    ...shown,
    get raw_payload() {
      return storedWithoutAuth(raw_payload)
    },
  }
}

const FUNCTION_RUN = 'blueprint/run-function/'

/** The job with the values that its page reads out of the stored input. */
export function readQueueItem(item: QueueItem): QueueItem {
  const shown = hideAuth(item)
  const { raw_payload, from } = item
  if (typeof raw_payload !== 'string' || !raw_payload) return shown
  const input = jsonIn(textOf(shown.raw_payload))
  const payload = input === null ? {} : input
  if (!isObject(payload)) return shown
  const caller = textOf(from)
  const blueprint_guid =
    payload.blueprint_guid || (caller.startsWith(FUNCTION_RUN) && caller.slice(FUNCTION_RUN.length)) || undefined
  const guid = payload.guid || valueAt(payload, 'function._meta.guid') || undefined
  const payload_size = new TextEncoder().encode(raw_payload).length
  return {
    ...shown,
    payload: { ...payload, ...(blueprint_guid && { blueprint_guid }), ...(guid && { guid }) },
    payload_size,
  }
}

const STATUS = new Map([
  ['executed', 'Executed'],
  ['executing', 'Executing'],
  ['failed', 'Failed'],
  ['pending', 'Scheduled'],
  ['scheduled', 'Scheduled'],
])
export const getStatus = ({ state }: QueueItem): string => STATUS.get(textOf(state)) ?? 'Unknown'

export const getBlueprintTitle = (item: QueueItem): string =>
  ['title', 'metadata.queue_title', 'metadata.title', 'payload.blueprint_guid']
    .map((path) => textOf(valueAt(item, path)))
    .find(Boolean) ?? '-'

/** The addresses of the job's blueprint, and of the block that it runs. */
export function linksOf({ payload }: QueueItem, host: string): { blueprint: string; action: string } {
  const [blueprintGuid, guid] = [textOf(valueAt(payload, 'blueprint_guid')), textOf(valueAt(payload, 'guid'))]
  const view = address`/${host}/blueprints/view/${blueprintGuid}`
  const blueprint = blueprintGuid ? view + (guid && address`?action_guid=${guid}`) : address`/${host}/blueprints`
  return { blueprint, action: guid ? address`/${host}/blueprints/redirect-to-action/${guid}` : blueprint }
}

export function getRunningTime(value: unknown): string {
  const ms = numberOf(value)
  if (ms <= 0) return '-'
  if (ms < 1000) return `${ms} ms`
  if (ms < 10_000) return `~${Math.round(ms / 1000)} s / ${ms} ms`
  if (ms < 60_000) return `~${Math.round(ms / 1000)} s`
  return ms < 3_600_000 ? `~${Math.round(ms / 60_000)} m` : `~${Math.round(ms / 3_600_000)} h`
}

export function getUserName(user: unknown): string {
  const [first, last, name] = ['firstname', 'lastname', 'username'].map((key) => textOf(valueAt(user, key)))
  if (first && last) return name ? `${first} ${last} (${name})` : `${first} ${last}`
  return name || first || '-'
}

/** The name and version of a browser or a system, as "Firefox 128.0.1". A part that is 0 ends the version. */
export function getVersionedAgent(agent: unknown): string {
  const [family, ...parts] = ['family', 'major', 'minor', 'patch'].map((key) => textOf(valueAt(agent, key)))
  const end = parts.findIndex((part) => !part || part === '0')
  const version = parts.slice(0, end < 0 ? undefined : end).join('.')
  return family ? `${family} ${version}`.trim() : '-'
}

export const formatBoolean = (value: unknown): string => (value === true ? 'Yes' : value === false ? 'No' : '-')

export const documentText = (item: unknown): string => JSON.stringify(item, null, INDENT)

/** The job's input as a text. JSON is set out in lines. */
export function rawText({ raw_payload }: QueueItem): string {
  const text = textOf(raw_payload)
  const input = jsonIn(text)
  return input === undefined ? text : documentText(input)
}
