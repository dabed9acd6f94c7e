import { isObject, jsonIn } from '#libs/values'

/** A line of a blueprint's log, as the cluster sends it and as windows pass it on. */
export interface ConsoleMessage {
  readonly message: {
    /** Unix time in seconds. */
    readonly date: number
    readonly data?: unknown
  }
}

export const consoleChannel = (guid: string): string => `blueprint:${guid}:console`
/** Storage key of the messages that the editor hands to the console it opens. All windows share it. */
export const handoverKey = (guid: string): string => `cached_console_${guid}`
/** Storage key of the messages that this window has heard, for when it loads again. */
export const sessionKey = (guid: string): string => `console_session_${guid}`

export const isMessage = (item: unknown): item is ConsoleMessage => isObject(item) && isObject(item.message)

/** Reads stored messages, the newest first. */
export function readMessages(storage: Pick<Storage, 'getItem'>, key: string): ConsoleMessage[] {
  const stored: unknown = JSON.parse(storage.getItem(key) ?? '[]')
  return Array.isArray(stored) ? stored.filter(isMessage) : []
}

/** The text of some markup. It is read in a template, where nothing runs or loads. */
function withoutMarkup(text: string): string {
  const template = document.createElement('template')
  template.innerHTML = text
  return template.content.textContent
}

/** The logged value. A text may be its JSON, and may be coloured by markup. */
export function loggedValue(data: unknown): unknown {
  if (typeof data !== 'string') return data ?? null
  const text = /<span|<\/span>/.test(data) ? withoutMarkup(data) : data
  return jsonIn(text, text)
}
