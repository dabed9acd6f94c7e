import { expect, it } from 'vitest'
import { beginOf, folded, initialsFrom } from './letters'

it.each([
  ['orders', 3, 'ord'],
  ['orders', 9, 'orders'],
  ['a😀b', 2, 'a'],
  ['👩‍💻 Ines', 5, '👩‍💻'],
  ['👩‍💻 Ines', 4, ''],
  ['Cafe\u0301', 4, 'Caf'],
])('%s has in %i characters: %s', (text, most, begin) => expect(beginOf(text, most)).toBe(begin))

it.each([
  [['Ines', 'Duarte'], 'ID'],
  [['ines'], 'IN'],
  [['👩‍💻伟', '李'], '👩‍💻李'],
  [[], ''],
])('the initials of %j are "%s"', (names, initials) => expect(initialsFrom(names)).toBe(initials))

it.each([
  ['cafe', 'Café'],
  ['Café', 'CAFE\u0301'],
  ['istanbul', 'İstanbul'],
  ['abc', 'ＡＢＣ'],
  ['Lodz strasse', 'Łódź Straße'],
  ['Sorensen', 'Sørensen'],
])('who looks for %s finds %s', (typed, text) => expect(folded(text)).toBe(folded(typed)))

it('the beginning of a Greek word finds it', () => expect(folded('πρόσβαση')).toContain(folded('ΠΡΟΣ')))

it('other accents tell words apart', () => expect(folded('が')).not.toBe(folded('か')))
