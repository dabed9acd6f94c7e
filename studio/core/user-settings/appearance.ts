import { onBeforeUnmount, ref, watchEffect, type Ref } from 'vue'
import { normalizeAccentSize, type AccentSize } from './accent-size'

const SIZE_KEY = 'settings:cluster-accent-size'
const THEME_KEY = 'settings:theme'
/** Dark is the one without a class. */
const THEMES = ['dark-menu', 'blue', 'light-dark']

export interface Appearance {
  accentSize: Ref<AccentSize>
  theme: Ref<string>
}

/** The operator's look of every window: a change in one is followed by the others through the browser's storage. */
export function useAppearance(): Appearance {
  const accentSize = ref(normalizeAccentSize(localStorage.getItem(SIZE_KEY)))
  const theme = ref(localStorage.getItem(THEME_KEY) ?? 'dark')

  const follow = ({ key, newValue }: StorageEvent) => {
    if (key === SIZE_KEY) accentSize.value = normalizeAccentSize(newValue)
    if (key === THEME_KEY) theme.value = newValue ?? 'dark'
  }
  window.addEventListener('storage', follow)
  onBeforeUnmount(() => window.removeEventListener('storage', follow))

  // On the document, because dialogs and menus are drawn outside the page's own frame.
  watchEffect(() => {
    for (const name of THEMES) document.documentElement.classList.toggle(`theme-${name}`, theme.value === name)
  })
  return { accentSize, theme }
}
