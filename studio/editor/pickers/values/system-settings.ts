import { Plus, Settings } from '@lucide/vue'
import { record, text } from '../../model/readers'
import type { Pick } from '../choice/pick'

export interface SystemSetting {
  readonly label?: string
  readonly value?: string
  readonly is_secure?: boolean
}
export const readSetting = record<SystemSetting>({ label: text, value: text, is_secure: Boolean })

export function settingPicks(
  found: readonly SystemSetting[],
  text: string,
  { current, color }: { current: unknown; color: string },
  { pick, offer }: { pick(setting: SystemSetting): unknown; offer(): unknown },
): Pick[] {
  const wanted = text.replaceAll(' ', '_').toLowerCase()
  const isNew = wanted !== '' && !found.some(({ label }) => label?.toLowerCase() === wanted)
  const offered: Pick = {
    key: 'new',
    kind: 'offer',
    icon: Plus,
    name: text,
    choose: offer,
    text: `Tap here${found.length ? '' : ' or hit enter'} to create a new setting`,
  }
  return [
    ...(isNew ? [offered] : []),
    ...found.map((setting, index): Pick => ({
      key: setting.label ?? String(index),
      icon: Settings,
      color,
      name: setting.label ?? '',
      text: setting.is_secure ? 'secure' : String(setting.value ?? ''),
      isChosen: setting.label === current,
      choose: () => pick(setting),
    })),
  ]
}
