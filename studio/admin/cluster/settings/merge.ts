import { layOver } from '#components/form/lay-over'
import { textOf } from '#libs/values'
import { entriesOf, SECTIONS, type NodeSettingsMap, type Setting } from './catalogue'

const SETTINGS = new Map(SECTIONS.flatMap(({ settings }) => settings).map((setting) => [setting.key, setting]))

/** Adds every key that the cluster knows to the stored settings, which may lack some. */
export function withKnownKeys(stored: NodeSettingsMap, keys: readonly string[]): NodeSettingsMap {
  return { ...stored, ...Object.fromEntries(keys.filter((key) => stored[key] == null).map((key) => [key, ''])) }
}

/**
 * Lays the changes of this page over the settings as they are stored by now. In a list that somebody else has changed
 * too, only those entries are changed that were added or taken away here.
 */
export function layOverSettings(
  stored: NodeSettingsMap,
  before: NodeSettingsMap,
  changed: NodeSettingsMap,
): NodeSettingsMap {
  const merged = Object.entries(changed).map(([key, value]) => {
    const setting = SETTINGS.get(key)
    if (!setting || stored[key] === before[key]) return [key, value]
    const [now, was, is] = [stored[key], before[key], value].map((list) => entriesOf(setting, list))
    if (!now || !was || !is) return [key, value]
    return [key, layOver(now, was, is).join(textOf(value).includes('\n') ? '\n' : ',')]
  })
  return { ...stored, ...Object.fromEntries(merged) }
}

const isList = (key: string): boolean => SETTINGS.has(key) && entriesOf(SETTINGS.get(key)!, '') !== null

/** The changed settings for which somebody else has stored yet another value. This save would replace it. */
export function contestedSettings(
  stored: NodeSettingsMap,
  before: NodeSettingsMap,
  changed: NodeSettingsMap,
): Setting[] {
  const keys = Object.keys(changed).filter((key) => !isList(key))
  const contested = keys.filter((key) => ![before[key], changed[key]].includes(stored[key]))
  return contested.flatMap((key) => SETTINGS.get(key) ?? [])
}

/**
 * Is a saved change gone again? The cluster takes all settings together, and somebody else's save, sent at the same
 * moment, knew nothing of it. `previous` holds the settings that were stored before the change.
 */
export function isUndone(
  stored: NodeSettingsMap,
  previous: NodeSettingsMap,
  before: NodeSettingsMap,
  changed: NodeSettingsMap,
): boolean {
  return Object.entries(changed).some(([key, value]) => {
    if (!isList(key)) return stored[key] === previous[key] && stored[key] !== value
    const [now, was, is] = [stored, before, changed].map((map) => entriesOf(SETTINGS.get(key)!, map[key])!)
    return layOver(now!, was!, is!).join() !== [...new Set(now)].join()
  })
}
