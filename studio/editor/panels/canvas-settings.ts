import type { Foundation } from '../foundation'
import type { Canvas } from '../canvas/canvas'

const BACKGROUNDS = ['C700', 'C800', 'C900']
const SNAPPING = 32

type SettingsOptions = Pick<Foundation, 'state'> & { canvas: { stage: Pick<Canvas['stage'], 'restyle'> } }

/** How the operator likes the canvas of every blueprint. */
export const createCanvasSettings = (
  { state, canvas }: SettingsOptions,
  storage: Pick<Storage, 'getItem'> = localStorage,
) =>
  function updateSettings(): void {
    const setting = (name: string) => storage.getItem(`settings:blueprint:${name}`)
    const background = setting('background') ?? ''
    const main = document.querySelector('.main-print')
    main?.classList.remove(...BACKGROUNDS)
    main?.classList.add(BACKGROUNDS.includes(background) ? background : 'C800')
    state.grid_size = Math.abs(Number(setting('snapping'))) || SNAPPING
    state.showUrlTooltip = setting('urltooltip') !== 'off'
    document.body.classList.toggle('no-blur', setting('blur') === 'off')
    canvas.stage.restyle()
  }
