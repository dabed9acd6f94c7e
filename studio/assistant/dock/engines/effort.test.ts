/*
 * Checks that a stop survives the way to its place on the track and back.
 */
import { expect, test } from 'vitest'
import { effortStopAt, effortStopFraction } from './effort'

// A single stop is the edge case: its fraction is 0, where a plain division would give 0 / 0.
test.each([1, 2, 5])('each of %i stops is found where it lies, and the outer ones beyond the ends', (stops) => {
  const all = Array.from({ length: stops }, (_, stop) => stop)
  expect(all.map((stop) => effortStopAt(effortStopFraction(stop, stops), stops))).toEqual(all)
  expect([effortStopAt(-3, stops), effortStopAt(7, stops)]).toEqual([0, stops - 1])
})
