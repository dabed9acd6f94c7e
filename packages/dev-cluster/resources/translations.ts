import type { Resource } from '../routes'

export interface Translation {
  key: string
  language: string
  value: string
}

/** The texts of the pages that blueprints serve. */
export const translations: Resource = ({ store }) => {
  const records = store.collection<Translation>('language')
  return {
    'GET _system/languages': () => [...new Set(records.all().map(({ language }) => language))],
  }
}
