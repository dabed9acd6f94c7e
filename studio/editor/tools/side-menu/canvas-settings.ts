import { Contrast, Droplet, Grid3x3, Link2, Palette } from '@lucide/vue'
import type { Component } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import type { Foundation } from '../../ground/foundation'

type Editor = Pick<Foundation, 'state'> & { canvas: { stage: Pick<Canvas['stage'], 'restyle'> } }

/** A setting for the canvas of every blueprint, kept in this browser. */
export interface CanvasSetting {
  readonly name: string
  readonly text: string
  readonly tip?: string
  readonly icon: Component
  /** Whether it is a switch, with the two options on and off. */
  readonly isSwitch?: true
  readonly options: readonly (readonly [label: string, value: string])[]
  /** The value that a stored text stands for. Null: nothing is stored. */
  read(stored: string | null): string
  /** Applies a change at once. Without it only a new page shows the change. */
  apply?(value: string, editor: Editor): void
}

const SWITCH = {
  isSwitch: true,
  options: [
    ['On', 'on'],
    ['Off', 'off'],
  ],
  read: (stored: string | null) => (stored === 'off' ? 'off' : 'on'),
} as const
const BACKGROUNDS = [
  ['Blue', 'C700'],
  ['Grey', 'C800'],
  ['Black', 'C900'],
] as const

export const CANVAS_SETTINGS: readonly CanvasSetting[] = [
  {
    name: 'background',
    text: 'Background',
    icon: Palette,
    options: BACKGROUNDS,
    read: (stored) => BACKGROUNDS.find(([, name]) => name === stored)?.[1] ?? 'C800',
    apply(value) {
      const main = document.querySelector('.main-print')
      main?.classList.remove(...BACKGROUNDS.map(([, name]) => name))
      main?.classList.add(value)
    },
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
    read: (stored) => String(Math.abs(Number(stored)) || 32),
    apply: (value, { state }) => void (state.grid_size = Number(value)),
  },
  {
    name: 'blur',
    text: 'Blur',
    icon: Droplet,
    ...SWITCH,
    apply: (value) => void document.body.classList.toggle('no-blur', value === 'off'),
  },
  {
    name: 'urltooltip',
    text: 'URL tooltip',
    tip: 'Show the URL label above API / Page blocks when zoomed out',
    icon: Link2,
    ...SWITCH,
    apply: (value, { state }) => void (state.showUrlTooltip = value === 'on'),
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
  },
]

const keyOf = ({ name }: CanvasSetting) => `settings:blueprint:${name}`

export const valueOf = (setting: CanvasSetting): string => setting.read(localStorage.getItem(keyOf(setting)))
export const storeValue = (setting: CanvasSetting, value: string): void => localStorage.setItem(keyOf(setting), value)

export function applyCanvasSettings(editor: Editor): void {
  for (const setting of CANVAS_SETTINGS) setting.apply?.(valueOf(setting), editor)
  editor.canvas.stage.restyle()
}

/** The label of the chosen option. For a value that isn't offered it is that of the default. */
export const labelOf = ({ options, read }: CanvasSetting, value: string): string =>
  [value, read(null)].flatMap((wanted) => options.find(([, offered]) => offered === wanted)?.[0] ?? [])[0] ?? ''
