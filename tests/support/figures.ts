import { loadavg } from 'node:os'

export const median = (values: readonly number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1]!

/** The load of the machine: while others work on it, figures say little. */
export const load = (): string => loadavg()[0]!.toFixed(1)
