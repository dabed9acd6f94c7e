import { layOver } from '#components/form/lay-over'
import { textOf } from '#libs/values'
import { entriesOf, SECTIONS, type NodeSettingsMap } from './catalogue'

const SETTINGS = new Map(SECTIONS.flatMap(({ settings }) => settings).map((setting) => [setting.key, setting]))

/** The stored map with every key that the cluster knows: of some it may hold nothing yet. */
export function withKnownKeys(stored: NodeSettingsMap, keys: readonly string[]): NodeSettingsMap {
  return { ...stored, ...Object.fromEntries(keys.filter((key) => stored[key] == null).map((key) => [key, ''])) }
}

/**
 * The map as it is stored by now with what was changed on this page. Of a list that somebody else has changed too, only
 * the entries count that were added or taken away here.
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
