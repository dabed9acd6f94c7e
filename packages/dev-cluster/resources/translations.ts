import { ApiError } from '../errors'
import { requirePermission } from '../rights'
import { collection, recordIn, type Answer, type Resource } from '../routes'

export interface Translation {
  key: string
  language: string
  value: string
}

/** The guid of one text. Pages read the key out of it. */
export const translationGuid = ({ key, language }: Omit<Translation, 'value'>): string => `1:${key}:${language}`

/** The texts of the pages that blueprints serve. */
export const translations: Resource = ({ store }) => {
  const records = store.collection<Translation>('language')
  const editing =
    (answer: Answer): Answer =>
    (call) => {
      requirePermission(call.user, 'setting_edit_blueprints')
      return answer(call)
    }

  return {
    ...collection<Translation>({ path: '_system/language', records, calls: ['search'] }),
    'GET _system/languages': () => [...new Set(records.all().map(({ language }) => language))],
    'GET _system/languages/:key': ({ params }) => records.all().filter(({ key }) => key === params.key),
    'PUT _system/language': editing((call) => {
      const { key, language, translation: value = '' } = recordIn(call)
      const missing = Object.entries({ key, language }).filter(([, text]) => typeof text !== 'string' || !text)
      if (missing.length > 0) throw new ApiError('INVALID_BODY', { fields: missing.map(([name]) => name) })
      const text = { key: String(key), language: String(language), value: String(value) }
      const guid = translationGuid(text)
      return records.find(guid) ? records.replace(guid, text) : records.create(text, guid)
    }),
    'DELETE _system/languages/:guid': editing(({ params }) => records.remove(params.guid!)),
    'DELETE _system/language/:language/all': editing(({ params }) => {
      for (const { _meta, language } of records.all()) if (language === params.language) records.remove(_meta.guid)
    }),
  }
}
