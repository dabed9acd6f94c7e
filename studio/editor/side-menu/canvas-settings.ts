import { Contrast, Droplet, Grid3x3, Link2, Palette } from '@lucide/vue'
import type { Component } from 'vue'

/** How this browser shows the canvas of every blueprint. */
export interface CanvasSetting {
  readonly name: string
  readonly text: string
  readonly tip?: string
  readonly icon: Component
  /** Two options: on, and off. */
  readonly isSwitch?: true
  readonly options: readonly (readonly [label: string, value: string])[]
  /** What counts for what is stored. Null: nothing is. */
  read(stored: string | null): string
  /** Only a new page shows the change. */
  readonly needsReload?: true
}

const SWITCH = {
  isSwitch: true,
  options: [
    ['On', 'on'],
    ['Off', 'off'],
  ],
  read: (stored: string | null) => (stored === 'off' ? 'off' : 'on'),
} as const

export const CANVAS_SETTINGS: readonly CanvasSetting[] = [
  {
    name: 'background',
    text: 'Background',
    icon: Palette,
    options: [
      ['Blue', 'C700'],
      ['Grey', 'C800'],
      ['Black', 'C900'],
    ],
    read: (stored) => stored ?? 'C800',
  },
  {
    name: 'snapping',
    text: 'Grid Snapping',
    icon: Grid3x3,
    isSwitch: true,
    options: [
      ['On', '32'],
      ['Off', '1'],
    ],
    read: (stored) => String(Number(stored) || 32),
  },
  { name: 'blur', text: 'Blur', icon: Droplet, ...SWITCH },
  {
    name: 'urltooltip',
    text: 'URL tooltip',
    tip: 'Show the URL label above API / Page blocks when zoomed out',
    icon: Link2,
    ...SWITCH,
  },
  {
    name: 'block',
    text: 'Saturation',
    icon: Contrast,
    options: [
      ['Less', 'lower-contras'],
      ['Normal', 'high-contras'],
    ],
    read: (stored) => stored ?? 'high-contras',
    needsReload: true,
  },
]

/** What a list shows as chosen: the default for a value that nobody offers. */
export const labelOf = ({ options, read }: CanvasSetting, value: string): string =>
  [value, read(null)].flatMap((wanted) => options.find(([, offered]) => offered === wanted)?.[0] ?? [])[0] ?? ''
