import type { Cluster } from '../cluster'
import type { Translation } from '../resources/translations'
import { DAY } from '../store'

const LANGUAGES = ['en', 'nl', 'de']
const TEXTS: Record<string, readonly string[]> = {
  'order.title': ['Your order', 'Je bestelling', 'Ihre Bestellung'],
  'order.total': ['Total', 'Totaal', 'Summe'],
  'order.track': ['Track the parcel', 'Volg het pakket'],
}

export function seedTranslations({ store }: Cluster): void {
  const records = store.collection<Translation>('language')
  const created = store.ago(250 * DAY)
  for (const [key, texts] of Object.entries(TEXTS)) {
    texts.forEach((value, i) => records.seed({ key, language: LANGUAGES[i]!, value }, { created }))
  }
}
