import { saidOf, type NodeSettingsMap, type Section, type Setting } from './catalogue'
import { plainTextOf } from '../rich-text'
import { TIME_ZONES } from './time-zones'

const TEST_LOGIN_EMAIL = 'Send to my user email Send test email'

/** The words that an operator reads in a control. What is typed into a field doesn't count. */
function wordsOf({ control }: Setting, value: unknown, storages: readonly string[]): string {
  if (control.kind === 'select') return control.options.map(([, label]) => label).join(' ')
  if (control.kind === 'allowlist')
    return control
      .entries(value)
      .map((entry) => `${entry.value} ${entry.kind}`)
      .join(' ')
  if (control.kind === 'timezone') return TIME_ZONES.join(' ')
  if (control.kind === 'storages') return storages.join(' ')
  if (control.kind === 'color') return 'Use automatic'
  if (control.kind === 'text') return control.preview ? 'Inbox shows' : ''
  return control.kind === 'system-keys' ? 'postmark_token lettermint_token email_default_from' : ''
}

/** The text that the search looks through: the title above the setting, all that stands at it, and its key. */
export function findable(
  { title }: Section,
  setting: Setting,
  settings: NodeSettingsMap,
  storages: readonly string[] = [],
): string {
  const { key, label, help, below } = setting
  const words = wordsOf(setting, settings[key], storages)
  const parts = [title, label, plainTextOf(saidOf(help, settings)), words, below ? TEST_LOGIN_EMAIL : '', key]
  return parts.join(' ').toLowerCase()
}
