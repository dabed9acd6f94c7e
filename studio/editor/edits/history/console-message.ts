import { isObject } from '#libs/values'

/** A line of a blueprint's log, as the cluster sends it and as it is handed from window to window. */
export interface ConsoleMessage {
  readonly message: {
    /** In unix seconds. */
    readonly date: number
    readonly data?: unknown
  }
}

export const consoleChannel = (guid: string): string => `blueprint:${guid}:console`
/** What the editor has heard, for the console that it opens. All windows share it. */
export const handoverKey = (guid: string): string => `cached_console_${guid}`
/** What this window has heard, for when it loads again. */
export const sessionKey = (guid: string): string => `console_session_${guid}`

export const isMessage = (item: unknown): item is ConsoleMessage => isObject(item) && isObject(item.message)

/** The newest first. */
export function readMessages(storage: Pick<Storage, 'getItem'>, key: string): ConsoleMessage[] {
  const stored: unknown = JSON.parse(storage.getItem(key) ?? '[]')
  return Array.isArray(stored) ? stored.filter(isMessage) : []
}

/** The content of a template belongs to no page: nothing in it runs or loads. */
function withoutMarkup(text: string): string {
  const template = document.createElement('template')
  template.innerHTML = text
  return template.content.textContent
}

/** A text may be the JSON of what was logged, and may be coloured by markup. */
export function loggedValue(data: unknown): unknown {
  if (typeof data !== 'string') return data ?? null
  const text = /<span|<\/span>/.test(data) ? withoutMarkup(data) : data
  try {
    return JSON.parse(text) as unknown
  } catch {
    return text
  }
}
