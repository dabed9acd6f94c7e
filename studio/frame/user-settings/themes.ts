/** `page`, `menu`, `accent` and `glow` are the colours of the theme's sketch. */
export const SETTINGS_THEMES = [
  {
    value: 'dark',
    label: 'Dark',
    hint: 'The default, neutral grey accent',
    sketch: { page: '#1a1c1e', menu: '#101113', accent: '#dfe1e5', glow: 'none' },
  },
  {
    value: 'dark-menu',
    label: 'Dark Menu',
    hint: 'Dark, with the menu near black',
    sketch: { page: '#1a1c1e', menu: '#050506', accent: '#dfe1e5', glow: 'none' },
  },
  {
    value: 'blue',
    label: 'Blue',
    hint: 'A blue accent and a soft blue glow',
    sketch: { page: '#181b21', menu: '#101113', accent: '#3a78de', glow: 'rgb(59 130 246 / .16)' },
  },
  {
    value: 'light-dark',
    label: 'Light Dark',
    hint: 'A white accent and a faint white glow',
    sketch: { page: '#1a1c1e', menu: '#101113', accent: '#ffffff', glow: 'rgb(255 255 255 / .07)' },
  },
] as const

export type ThemeName = (typeof SETTINGS_THEMES)[number]['value']
export type ThemeSketch = (typeof SETTINGS_THEMES)[number]['sketch']

export const normalizeTheme = (value: unknown): ThemeName =>
  SETTINGS_THEMES.find((theme) => theme.value === value)?.value ?? 'dark'
