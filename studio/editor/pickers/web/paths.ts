import { recordsIn } from '#components/format/row'
import { textOf } from '#libs/values'
import type { ActionRecord } from '../../model/records'

/** A typed path as it is stored. */
export const pathOf = (typed: string): string => typed.replace(/\s/g, '-').toLowerCase()

/** A path with its parameters' names left out: paths that are alike in this form lead to the same block. */
const cleanPath = (path: string): string =>
  path
    .toLowerCase()
    .split('/')
    .map((part) => (part.startsWith(':') ? ':parameter' : part))
    .join('/')
    .replace(/^\/|\/$/g, '')

export const isSamePath = (typed: string, stored: string): boolean =>
  cleanPath(pathOf(typed)) === cleanPath(textOf(stored))

export interface LocalPath {
  readonly language: string
  readonly url: string
}

/** The paths of a page by language, for languages that have their own. */
export const localPaths = ({ l10n }: ActionRecord): LocalPath[] =>
  recordsIn(l10n)
    .map(({ language, url }) => ({ language: textOf(language), url: textOf(url) }))
    .filter(({ language, url }) => language && url)
