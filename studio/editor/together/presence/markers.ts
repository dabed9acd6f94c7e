import { shallowRef } from 'vue'
import { textOf } from '#libs/values'
import type { Fields } from './sessions'

/** A point to which somebody wants to draw everybody's attention. */
export interface CanvasMarker {
  readonly id: string
  readonly color: string
  readonly x: number
  readonly y: number
  readonly username: string
}

export const MARKER_COLOR = '#3685fc'
const SHOWN_MS = 15_000
const AGAIN_MS = 1500
const SOUND_MS = 10_000

export type Sound = Pick<HTMLAudioElement, 'play' | 'pause' | 'currentTime'>

const isPlainColor = (color: string): boolean => /^(#[\da-f]{3,8}|rgb\([\d., ]+\)|[a-z]+)$/i.test(color)

export function createMarkers(makeSound: () => Sound) {
  const markers = shallowRef<readonly CanvasMarker[]>([])
  const timers = new Set<ReturnType<typeof setTimeout>>()
  let sound: Sound | null = null
  let endSound = () => {}

  function later(ms: number, run: () => void): void {
    const timer = setTimeout(() => {
      timers.delete(timer)
      run()
    }, ms)
    timers.add(timer)
  }

  function ring(): void {
    if (sound) return
    const own = (sound = makeSound())
    const play = () => {
      own.currentTime = 0
      // Before its first press a window isn't allowed to play a sound.
      own.play().catch(() => {})
    }
    const again = setInterval(play, AGAIN_MS)
    endSound = () => {
      clearInterval(again)
      own.pause()
      sound = null
    }
    later(SOUND_MS, () => endSound())
    play()
  }

  return {
    markers,
    broadcastMarker({ color, x, y, username }: Fields): void {
      if (typeof x !== 'number' || typeof y !== 'number') return
      const marker = {
        id: Math.random().toString(36).slice(2),
        x,
        y,
        username: textOf(username),
        color: isPlainColor(textOf(color)) ? textOf(color) : MARKER_COLOR,
      }
      markers.value = [...markers.value, marker]
      later(SHOWN_MS, () => (markers.value = markers.value.filter((other) => other !== marker)))
      ring()
    },
    dispose(): void {
      for (const timer of timers) clearTimeout(timer)
      endSound()
    },
  }
}
