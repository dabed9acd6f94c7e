// The ring or disc of a whole and its parts. Angles run clockwise from twelve o'clock.

import type { PartsPlot } from '#libs/assistant/chart-plots'

const RING = 18
const TURN = 2 * Math.PI
/** From this share on an arc's ends would fall together. */
const ALL = 0.9999

export const pointOnCircle = (center: number, radius: number, angle: number): [x: number, y: number] => [
  center + radius * Math.sin(angle),
  center - radius * Math.cos(angle),
]

/** A slice, or the segment of a ring when it has an inner radius. */
export function arcPath(center: number, radius: number, inner: number, from: number, to: number): string {
  const at = (distance: number, angle: number) =>
    pointOnCircle(center, distance, angle)
      .map((value) => value.toFixed(2))
      .join(' ')
  const large = to - from > Math.PI ? 1 : 0
  const outside = `${at(radius, from)}A${radius} ${radius} 0 ${large} 1 ${at(radius, to)}`
  if (!inner) return `M${center} ${center}L${outside}Z`
  return `M${outside}L${at(inner, to)}A${inner} ${inner} 0 ${large} 0 ${at(inner, from)}Z`
}

/** All around: a disc, or a ring. Its outline has no line across, which would part it in two. */
function closedPath(center: number, radius: number, inner: number): string {
  const circle = (distance: number, direction: 0 | 1) => {
    const [top, bottom] = [center - distance, center + distance]
    const half = `A${distance} ${distance} 0 0 ${direction} ${center}`
    return `M${center} ${top}${half} ${bottom}${half} ${top}Z`
  }
  // A circle that runs the other way is a hole.
  return circle(radius, 1) + (inner ? circle(inner, 0) : '')
}

export function layDonut({ parts }: PartsPlot, isPie: boolean, width: number) {
  const [most, share] = isPie ? [180, 0.46] : [164, 0.4]
  const size = Math.round(Math.max(120, Math.min(most, (width || 320) * share)))
  const center = size / 2
  const radius = center - 2
  const inner = isPie ? 0 : radius - RING

  const sizes = parts.map(({ value }) => Math.max(0, value))
  const sum = sizes.reduce((all, value) => all + value, 0)
  const isAlone = sizes.filter((value) => value > 0).length === 1
  const gap = isPie || isAlone ? 0 : 1 / inner

  let reached = 0
  const arcs = sizes.map((value) => {
    const from = reached
    reached += sum > 0 ? (value / sum) * TURN : 0
    const isSeen = reached - from > 2 * gap
    const path =
      value > sum * ALL
        ? closedPath(center, radius, inner)
        : isSeen
          ? arcPath(center, radius, inner, from + gap, reached - gap)
          : ''
    const [x, y] = pointOnCircle(center, radius * 0.64, (from + reached) / 2)
    return { path, x, y }
  })
  return { size, center, hole: 2 * inner, arcs }
}

const linear = (channel: number) => (channel < 0.03928 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4)

/** The ink that can be read on a colour. */
export function inkOn(color: string): string {
  const [red, green, blue] = [1, 3, 5].map((at) => linear(Number.parseInt(color.slice(at, at + 2), 16) / 255))
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue! > 0.36 ? '#141414' : '#ffffff'
}
