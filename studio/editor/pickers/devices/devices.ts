import { folded } from '#libs/letters'
import { isObject, textOf } from '#libs/values'
import { Blinds, CircleDot, Cpu, Fan, Gauge, Lightbulb, Lock, Plug } from '@lucide/vue'
import type { Component } from 'vue'
import { always, flag, record, text as readText } from '../../model/readers'
import type { Pick } from '../choice/pick'

export interface Device {
  readonly id: string
  readonly name?: string
  readonly native_id?: string
  readonly room?: string
  readonly type?: string
  readonly model?: string
  readonly manufacturer?: string
  readonly available?: boolean
}
export const readDevice = record<Device>({
  id: always(readText, ''),
  name: readText,
  native_id: readText,
  room: readText,
  type: readText,
  model: readText,
  manufacturer: readText,
  available: flag,
})

const KINDS: Readonly<Record<string, readonly [plural: string, icon: Component]>> = {
  sensor: ['sensors', Gauge],
  light: ['lights', Lightbulb],
  switch: ['switches', Plug],
  climate: ['climate devices', Fan],
  cover: ['covers', Blinds],
  lock: ['locks', Lock],
  button: ['buttons', CircleDot],
}

export const pluralOf = (kind: string): string => KINDS[kind]?.[0] ?? kind
const iconOf = (kind: string | undefined) => KINDS[kind ?? '']?.[1] ?? Cpu

const matches = (device: Device, words: string) =>
  [device.name, device.room, device.id, device.model, device.manufacturer].some((text) =>
    folded(text ?? '').includes(words),
  )

function describe({ id, room, manufacturer, model, available }: Device): string {
  const make = [manufacturer, model].filter(Boolean).join(' ')
  return [room, make, available ? '' : 'not responding'].filter(Boolean).join(' · ') || id
}

/** Rows to choose a device from. `kind`: only devices of that kind fit. `current`: the block's `device` now. */
export function devicePicks(
  devices: readonly Device[],
  text: string,
  { kind, current }: { kind: string; current: unknown },
  choose: (device: object | undefined) => unknown,
): Pick[] {
  const words = folded(text.trim())
  const chosen = isObject(current) ? current : {}
  const shown = devices.filter((device) => (!kind || device.type === kind) && (!words || matches(device, words)))
  const clear: Pick = {
    key: 'chosen',
    kind: 'more',
    part: '',
    icon: iconOf(textOf(chosen.type)),
    isChosen: true,
    choose: () => choose(undefined),
    name: textOf(chosen.name) || textOf(chosen.id),
    text: 'Currently selected — click to clear',
  }
  return [
    ...(chosen.id && !text ? [clear] : []),
    ...shown.map((device): Pick => {
      const { id, type = '', room = '' } = device
      const name = device.name || device.native_id
      const isChosen = id === chosen.id
      return {
        key: id,
        icon: iconOf(type),
        name: name ?? id,
        text: describe(device),
        isChosen,
        choose: () => choose(isChosen ? undefined : { id, name: name || id, room, type }),
      }
    }),
  ]
}
