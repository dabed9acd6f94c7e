/*
 * Keeps one cluster's panel width within its limits and tells the pages how much room to leave.
 * The stored width is read once, at the start. Dragging and keys then change the same ref, from
 * which the room follows, and the width is stored after a key that resizes and at the end of a
 * drag. The caller's lifetime ends a running drag and gives the room back.
 */
import { createLifetime } from '#core/events/lifetime'
import { readPreference, writePreference } from '#core/window/preferences'
import { leaveForPanel } from '#core/window/room'
import { computed, shallowRef, watch } from 'vue'
import type { Dock } from './dock'

export const DOCK_MIN_WIDTH = 360
export const DOCK_MAX_WIDTH = 560
const DOCK_DEFAULT_WIDTH = 420
const KEY_STEP = 20

const held = (width: number) => Math.min(DOCK_MAX_WIDTH, Math.max(DOCK_MIN_WIDTH, width))

const AFTER_KEY: Readonly<Record<string, (width: number) => number>> = {
  ArrowLeft: (width) => width + KEY_STEP,
  ArrowRight: (width) => width - KEY_STEP,
  Home: () => DOCK_MIN_WIDTH,
  End: () => DOCK_MAX_WIDTH,
}

/** The width of the panel beside the pages. The operator drags its edge, and the pages leave so much free. */
export function createPanelWidth({
  cluster,
  isOpen,
  isWindowed,
  lifetime,
}: Pick<Dock, 'cluster' | 'isOpen' | 'isWindowed' | 'lifetime'>) {
  const key = `assistant_dock_width:${cluster}`
  const stored = Number(readPreference(key))
  // A width passes only if holding it within the limits leaves it as it was. NaN equals nothing,
  // itself included, so unreadable text also ends in the default.
  const width = shallowRef(held(stored) === stored ? stored : DOCK_DEFAULT_WIDTH)
  const isDragging = shallowRef(false)
  const store = () => writePreference(key, String(width.value))
  let endDrag = () => {}

  const space = computed(() => (isOpen.value && !isWindowed ? width.value : 0))
  lifetime.own(() => leaveForPanel(0))
  lifetime.own(
    watch([space, isDragging], ([px, isMoving]) => leaveForPanel(px, isMoving), { immediate: true, flush: 'sync' }),
  )
  lifetime.own(() => endDrag())

  return {
    width: width as Readonly<typeof width>,
    isDragging: isDragging as Readonly<typeof isDragging>,

    drag(press: PointerEvent): void {
      const edge = press.currentTarget as HTMLElement
      // The panel's right side stays where it is during a drag, so the width is the distance from
      // there to the pointer.
      const right = press.clientX + width.value
      const drag = createLifetime()
      // An earlier drag has to end before `isDragging` is set, as its end sets that to false.
      endDrag()
      endDrag = drag.dispose
      isDragging.value = true
      // The page beside it may show frames, which would take the pointer.
      edge.setPointerCapture(press.pointerId)
      drag.own(() => {
        isDragging.value = false
        store()
      })
      drag.listen<PointerEvent>(edge, 'pointermove', ({ clientX }) => void (width.value = held(right - clientX)))
      // The capture is lost on release and on a cancelled pointer alike, so this one event ends
      // both.
      drag.listen(edge, 'lostpointercapture', drag.dispose)
    },
    press(event: KeyboardEvent): void {
      const next = AFTER_KEY[event.key]
      if (!next) return
      event.preventDefault()
      width.value = held(next(width.value))
      store()
    },
  }
}
