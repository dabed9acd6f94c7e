// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest'
import { block, type, wire } from '../../ground/test-blocks'
import type { ActionRecord } from '../../model/records'
import {
  drawBlueprintCanvas,
  fitCanvasTransform,
  screenToWorld,
  worldToScreen,
  type DrawOptions,
} from './blueprint-canvas-render'

beforeEach(() => {
  window.type_colors = { function_main: '1, 2, 3', value_main: '10, 20, 30', private_function_main: '9, 9, 9' }
})

/** A surface that notes what is drawn on it: a letter is as wide as its font is high. */
function draw(blocks: ActionRecord[], scale: number, options?: DrawOptions) {
  const drawn: { name: string; args: unknown[]; fill: unknown; alpha: unknown }[] = []
  const state: Record<string, unknown> = { globalAlpha: 1, font: '400 10px x' }
  const saved: object[] = []
  const brush = new Proxy(state, {
    get(_, name: string) {
      if (name in state) return state[name]
      return (...args: unknown[]) => {
        if (name === 'save') saved.push({ ...state })
        if (name === 'restore') Object.assign(state, saved.pop())
        drawn.push({ name, args, fill: state.fillStyle, alpha: state.globalAlpha })
        const height = Number.parseFloat(String(state.font).split(' ')[1]!)
        if (name === 'measureText') return { width: String(args[0]).length * height }
        return { addColorStop() {} }
      }
    },
  }) as unknown as CanvasRenderingContext2D
  drawBlueprintCanvas(brush, blocks, { ox: 0, oy: 0, offX: 0, offY: 0, scale }, options)
  const of = (name: string) => drawn.filter((call) => call.name === name)
  return { of, texts: of('fillText').map(({ args }) => args[0]) }
}

test('all blocks lie in the middle of the surface, a single one enlarged', () => {
  const one = block('a', { position: [100, 200], width: 260, height: 80 })
  const fitted = fitCanvasTransform([one], 260, 140)
  expect(fitted).toEqual({ ox: 170, oy: 70, scale: 0.8125, offX: 0, offY: 13.125, worldW: 320, worldH: 140 })
  const { x, y } = worldToScreen(fitted!, 330, 140)
  expect({ x, y }).toEqual({ x: 130, y: 70 })
  expect(screenToWorld(fitted!, x, y)).toEqual({ x: 330, y: 140 })
  expect(fitCanvasTransform(new Map([['a', block('a', { position: undefined })]]), 100, 100)).toBeNull()
})

test('a block loses its details the smaller it is drawn', () => {
  const small = [block('a', { width: 400, height: 100 })]
  const types = { value_default: type(['value'], []) }
  expect(
    draw(small, 0.2, { types })
      .of('fill')
      .map(({ fill }) => fill),
  ).toEqual(['rgb(73, 79, 84)'])
  const plain = draw(small, 0.25, { types })
  expect([plain.of('fill').length > 4, plain.texts]).toEqual([true, []])
  expect(draw(small, 0.3, { types }).texts).toEqual(['a type', 'Value'])
})

test('only the pins that fit are drawn, with their constants', () => {
  const types = { value_default: type(['value', 'object', 'array'], []) }
  const in_pins = [{ in_id: 'value', type: 'value', value: 'abc' }]
  const { texts } = draw([block('a', { width: 900, height: 130, in_pins })], 1, { types })
  expect(texts).toEqual(['a type', 'Value "abc"', 'Object'])
})

test('a free optional pin is pale, and what comes after it is not', () => {
  const pin = { type: 'value', state: 'a' }
  const definition = {
    text: 'x',
    in_pins: [
      { ...pin, id: 'a', optional: true },
      { ...pin, id: 'b' },
    ],
  }
  const { of } = draw([block('a', { width: 900, height: 200 })], 1, { types: { value_default: definition } })
  expect(of('arc').map(({ alpha }) => alpha)).toEqual([0.7, 1])
})

test('a wire whose pin is unknown begins at the first, and one that leaves the picture is not drawn', () => {
  const types = { value_default: type(['value'], ['flow', 'value']) }
  const out_pins = [wire('b', 'gone', 'value'), wire('b', 'value', 'value'), wire('elsewhere', 'value', 'value')]
  const blocks = [block('a', { width: 200, height: 200, out_pins }), block('b', { position: [0, 500], height: 200 })]
  const begins = draw(blocks, 1, { types, connections: true })
    .of('moveTo')
    .map(({ args }) => args)
  expect(begins).toEqual([
    [176, 76],
    [176, 107],
  ])
  expect(draw(blocks, 1, { types }).of('moveTo')).toEqual([])
})

test('functions have the colour and the name of who may call them', () => {
  const own = draw([block('a', { type: 'trigger_custom_function', width: 900, height: 200 })], 1)
  expect([own.texts, own.of('fill')[0]?.fill]).toEqual([['function', 'private'], 'rgba(9, 9, 9, 0.7)'])
})
