/** "xhigh" reads "Extra high", any other level as it is written. */
export const effortName = (effort: string | null | undefined): string =>
  effort === 'xhigh' ? 'Extra high' : effort ? effort[0]!.toUpperCase() + effort.slice(1) : ''

/** Where a stop lies on the track, from 0 at its start to 1 at its end. */
export const effortStopFraction = (stop: number, stops: number): number => (stops > 1 ? stop / (stops - 1) : 0)

/** The stop nearest to a place on the track, or beyond its ends. */
export const effortStopAt = (fraction: number, stops: number): number =>
  Math.min(stops - 1, Math.max(0, Math.round(fraction * (stops - 1))))
