import { excerpt } from '#components/format/texts'
import { isObject, jsonIn } from '#libs/values'

export interface GeoPoint {
  readonly lat: number
  readonly lon: number
}

const PAIR = /^\s*(-?\d+(?:\.\d+)?)\s*,\s*(-?\d+(?:\.\d+)?)\s*$/

function pairOf(text: string): GeoPoint | null {
  const [, lat, lon] = PAIR.exec(text) ?? []
  return lat === undefined ? null : { lat: Number(lat), lon: Number(lon) }
}

/** Placeholders for empty fields, by pin type. */
export const PLACEHOLDERS: Readonly<Record<string, string>> = {
  date: '1695507816 --UNIX TIMESTAMP IN SECONDS',
  number: '1234',
  condition: 'true',
  array: '[ .. ]',
  mutations: '[ ... ]',
  object: '{ "key": "value" }',
  string: '"your value"',
  geo_point: '52.3702, 4.8952  or  { "lat": 52.3702, "lon": 4.8952 }',
}

/** The warning for an invalid value, without which the run takes place. */
export const INVALID = 'Not valid JSON: the run leaves it out'

export const isValidValue = (text: string, type: string): boolean =>
  !text || jsonIn(text) !== undefined || (type === 'geo_point' && pairOf(text) !== null)

/** The text to save. A pair of numbers for a point is turned into JSON, everything else stays as it was typed. */
export function savedText(text: string, type: string): string {
  const pair = type === 'geo_point' ? pairOf(text) : null
  return pair ? JSON.stringify(pair) : text
}

export function pointOf(text: string): GeoPoint | null {
  const value = jsonIn(text)
  if (isObject(value) && typeof value.lat === 'number' && typeof value.lon === 'number')
    return { lat: value.lat, lon: value.lon }
  return pairOf(text)
}

export const pointText = ({ lat, lon }: GeoPoint): string => JSON.stringify({ lat, lon }, null, 4)

const SHOWN = 42

/** A short form of the value, to stand beside the pin's name. */
export function previewOf(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  return excerpt(line, SHOWN)
}
