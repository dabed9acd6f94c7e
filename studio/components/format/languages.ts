import { textOf } from '#libs/values'

/** Languages by code: the name in the language itself, and the country whose flag stands for it. */
const LANGUAGES = new Map([
  ['en', { name: 'English', country: 'gb' }],
  ['nl', { name: 'Nederlands', country: 'nl' }],
  ['de', { name: 'Deutsch', country: 'de' }],
  ['fr', { name: 'Français', country: 'fr' }],
  ['es', { name: 'Español', country: 'es' }],
  ['it', { name: 'Italiano', country: 'it' }],
  ['pt', { name: 'Português', country: 'pt' }],
  ['pl', { name: 'Polski', country: 'pl' }],
  ['ru', { name: 'Русский', country: 'ru' }],
  ['zh', { name: '中文', country: 'cn' }],
  ['ja', { name: '日本語', country: 'jp' }],
  ['ko', { name: '한국어', country: 'kr' }],
])

const languageOf = (code: unknown) => LANGUAGES.get(textOf(code).toLowerCase())

export const getLanguageName = (code: unknown): string => languageOf(code)?.name ?? textOf(code).toUpperCase()
export const getCountryCodeFromLanguage = (code: unknown): string | undefined => languageOf(code)?.country
