import { beginOf } from '#libs/letters'
import { Format } from '#core/text/format'
import { textOf } from '#libs/values'
import { listOf, valueAt, type Row } from './row'

/** The first `kept` characters and "..." when there are more than `most`. */
const cut = (text: string, most: number, kept = most) => (text.length > most ? `${beginOf(text, kept)}...` : text)

/** As much of a text as a row or a sentence can quote. */
export const excerpt = (text: string, most = 200): string => (text.length > most ? `${beginOf(text, most)}…` : text)

/** A number with its noun, as "1 device" or "3 devices". */
export const counted = (count: number, one: string, several = `${one}s`): string =>
  `${count} ${count === 1 ? one : several}`

/** The numbers of rows that pickers ask for. */
const ASKED_FOR = [20, 50]
/** The number of rows that a picker has found, as "3 results", or "20+ results" if the cluster may have more. */
export const countedFound = (count: number, answered = count): string =>
  ASKED_FOR.includes(answered) ? `${count}+ results` : counted(count, 'result')

/** The number of all results of a search, as "1.234 results". */
export const countedResults = (hits: number): string =>
  `${Format.number(hits, 1, 0, 'dot')} ${hits === 1 ? 'result' : 'results'}`

export const truncateUrl = (url: unknown, limit: number): string => cut(textOf(url), limit, limit - 3)
export const getSettingValue = (value: unknown): string => cut(textOf(value), 13)

/** An address without its query, nor the "/<version>/<base>" that some carry in front. */
export function formatApiUri(value: unknown): string {
  const uri = textOf(value).split('?', 1)[0]!
  const [, version, , ...rest] = uri.split('/')
  const isVersioned = rest.length > 0 && !Number.isNaN(Number(version))
  return isVersioned ? `/${rest.join('/')}` : uri
}

/** A cache key without the types of its parts: `cache:{user}` for `Cache:{User:String}`. */
export const typingKeyReplacer = (key: unknown): string =>
  textOf(key)
    .toLowerCase()
    .replace(/\{([^:}]*):[^}]*\}/g, '{$1}')

const DEPLOY_TYPES = new Map([
  ['update-component', 'Component Update'],
  ['remove-component', 'Component Removal'],
  ['blueprint', 'Blueprint'],
])
export const translateDeployType = (type: unknown): string => DEPLOY_TYPES.get(textOf(type)) ?? textOf(type)

export const joinArray = (row: Row, path: string, separator = ', '): string =>
  [valueAt(row, path)].flat().map(textOf).join(separator)

/** The blueprint's endpoint that the text in the search box was found in. */
export function getMatchedEndpoint(row: Row, typed: string): string | undefined {
  const wanted = typed.trim().toLowerCase()
  const endpoints = listOf(valueAt(row, 'info.events')).map(textOf)
  return wanted ? endpoints.find((endpoint) => endpoint.toLowerCase().includes(wanted)) : undefined
}
