import { deleting } from './form/refusal'
import { recordsIn } from './format/row'

/** The text of one key in one language. */
export interface TranslationEntry {
  readonly _meta?: { readonly guid: string; readonly updated?: number }
  readonly key: string
  readonly language: string
  readonly value?: string
}

/** The languages that every cluster is asked for. It may have texts in others, too. */
export const LANGUAGES: readonly string[] = ['en', 'nl', 'de', 'fr']

interface Cluster {
  request(method: string, path: string, options?: { body?: unknown }): Promise<unknown>
}

/** The texts of a translation key, in all its languages. */
export function createTranslationTexts(cluster: Cluster) {
  async function read(key: string): Promise<readonly TranslationEntry[]> {
    const answer = await cluster.request('GET', `_system/languages/${encodeURIComponent(key)}`)
    return recordsIn(answer) as unknown as TranslationEntry[]
  }

  return {
    read,
    write: (key: string, language: string, translation: string): Promise<unknown> =>
      cluster.request('PUT', '_system/language', { body: { key, language, translation } }),

    /** Removes a text in one language, or in all. If somebody else has removed it meanwhile, all is well. */
    async remove(key: string, only?: string): Promise<void> {
      const entries = (await read(key)).filter(({ language }) => !only || language === only)
      for (const { _meta } of entries)
        await deleting(() => cluster.request('DELETE', `_system/languages/${encodeURIComponent(_meta!.guid)}`))
    },
  }
}
