import { useListener } from '#core/events/use-listener'
import { ref } from 'vue'
import { eventhub, useEvent } from '#core/events/eventhub'
import { readPreference, writePreference } from '#core/window/preferences'
import { normalizeAccentSize, type AccentSize } from '#core/window/accent-size'
import { normalizeTheme, type ThemeName } from './themes'

const SIZE_KEY = 'settings:cluster-accent-size'
const THEME_KEY = 'settings:theme'

/** The operator's look of every window. Other windows hear of a change through the browser's storage. */
export function useAppearance() {
  const accentSize = ref(normalizeAccentSize(readPreference(SIZE_KEY)))
  const theme = ref(normalizeTheme(readPreference(THEME_KEY)))
  useEvent('cluster-accent-size:change', (size) => (accentSize.value = size))
  useEvent('theme:change', (name) => (theme.value = normalizeTheme(name)))

  useListener(window, 'storage', ({ key, newValue }) => {
    if (key === SIZE_KEY) accentSize.value = normalizeAccentSize(newValue)
    if (key === THEME_KEY) theme.value = normalizeTheme(newValue)
  })
  return { accentSize, theme }
}

export function chooseTheme(name: ThemeName): void {
  writePreference(THEME_KEY, name)
  eventhub.emit('theme:change', name)
}

export function chooseAccentSize(size: AccentSize): void {
  writePreference(SIZE_KEY, size)
  eventhub.emit('cluster-accent-size:change', size)
}
