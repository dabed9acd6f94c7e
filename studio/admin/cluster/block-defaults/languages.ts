import { address } from '#components/format/address'
import { listOf } from '#components/format/row'
import { useReading, type Reading } from '#components/reading/use-reading'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { Logger } from '#core/events/logger'
import { messageOf, textOf } from '#libs/values'
import { reactive } from 'vue'

export interface Language {
  /** The cluster's name for the language. */
  readonly key: string
  /** The text in the language's field. It is no more than a suggestion for the default language. */
  text: string
}

const LONGEST_KEY = 20
/** A translation key that each language has a text for, since the cluster lists the languages of its translations. */
const MARKER = '_system_language'

const log = new Logger('Wizard')

/** The key of a new language, or why it can't be one. */
export function languageKey(typed: string): { key?: string; fault?: string } {
  if (!typed) return { fault: 'Enter the key of a language, such as en.' }
  const key = typed.replace(/[^a-z\d_-]/gi, '').toLowerCase()
  if (!key) return { fault: 'A key has letters from a to z, digits, hyphens and underscores.' }
  if (key.length > LONGEST_KEY) return { fault: `A key has at most ${LONGEST_KEY} characters.` }
  return { key }
}

export function useLanguages() {
  const reading: Reading<Language[]> = useReading(async () => {
    const keys = await ClusterSocket.request('GET', '_system/languages').catch((error: unknown) => {
      log.error('mounted: Could not GET languages due to', messageOf(error))
      throw error
    })
    // What was typed for a language stays when the list is read again.
    const known = new Map(reading.value.map((language) => [language.key, language]))
    return [...new Set(listOf(keys).map(textOf))]
      .toSorted()
      .map((key) => known.get(key) ?? reactive({ key, text: key }))
  }, [])

  return {
    reading,

    async add(language: string): Promise<void> {
      const body = { key: MARKER, language, translation: MARKER }
      await ClusterSocket.request('PUT', '_system/language', { body })
      await reading.load()
    },
    async remove({ key }: Language): Promise<void> {
      await ClusterSocket.request('DELETE', address`_system/language/${key}/all`)
      reading.take(reading.value.filter((other) => other.key !== key))
    },
  }
}
export type Languages = ReturnType<typeof useLanguages>
