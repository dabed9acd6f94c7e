import { expect, test } from 'vitest'
import { groupByKey } from './translation-rows'

test('a key is one row, also when its texts came on two pages', () => {
  const text = (key: string, language: string, updated: number) => ({
    _meta: { guid: language, updated },
    key,
    language,
  })
  const [en, nl, other, fr] = [text('a', 'en', 5), text('a', 'nl', 9), text('b', 'en', 1), text('a', 'fr', 7)]
  expect(groupByKey([en, nl, other, fr])).toEqual([
    { ...en, _meta: { guid: 'en', updated: 9 }, count: 3, translations: [en, nl, fr] },
    { ...other, count: 1, translations: [other] },
  ])
})
