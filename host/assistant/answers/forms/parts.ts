/*
 * Draws a pie or a donut from one result; both come from one builder and differ in their limit and
 * in whether surplus categories are folded unasked. The rows are ranked by size, what finds no
 * room is folded into one last part, and each part is then divided by the total of the parts
 * shown. Ranking and folding add to the same list of notes, so their order is the order in which
 * the operator reads them.
 */
import { groupName, isAdditive } from '../facts'
import { axis, formatOf, textColumn, topOf, valueColumn } from '../reading'
import type { Builder } from '../types'
import { refuse } from '../words'
import { foldRest, rank, unlistedNote } from './ranking'

/** The parts of a whole. `folds`: what is too much for it goes into Other unasked. */
const whole = (
  form: 'pie' | 'donut',
  { most, words, folds }: { most: number; words: string; folds: boolean },
): Builder =>
  function* (args, sources) {
    const [x, y] = [axis(args.x, 'x', form), axis(args.y, 'y', form)]
    const { field } = y
    const shown = formatOf(args)
    const source = sources[0]!
    if (sources.length > 1) refuse(`A ${form} shows one result.`)
    // Folding and shares both add values up, which says nothing for an average, so this comes
    // before any row is read.
    if (!isAdditive(source, field))
      refuse(`A ${form} shows the parts of a whole, so it takes a count or a sum. Use bars for "${field}".`)
    const notes: string[] = []
    const ranking = yield* rank(source, x.field, field, 'desc', notes)
    if (ranking.lowest < 0) refuse(`A ${form} cannot show a negative part. Use bars.`)
    const { count, beyond } = ranking
    // A pie of nine categories without `top` keeps six and folds three, which makes seven parts. A
    // donut gets null here and is refused below when it has too many.
    const top = topOf(args, most - 1) ?? (folds && count > most ? most - 1 : null)
    // Records outside the listed categories become a part of their own, so they take up one place.
    const all = beyond ? count + 1 : count
    if (top === null && all > most)
      refuse(
        `A ${form} shows at most ${words} parts and this result has ${all}. Pass "top": ${most - 1} to fold the rest into Other, or use bars.`,
      )
    // With `top` null everything fits within `most`, so no listed category is folded.
    const { parts, other } = foldRest(ranking, top ?? most, true, notes)
    const total = parts.reduce((sum, { value }) => sum + value, 0)
    // Negative parts are refused above, so this leaves only a total of zero, which would break the
    // division below.
    if (total <= 0) refuse('Every part is zero, so there is nothing to divide. Say so in words.')
    const shares = parts.map(({ name, value }) => ({
      label: groupName(source, x.field, name),
      value,
      share: value / total,
    }))
    return {
      plot: { parts: shares, total, other, ...shown },
      table: {
        columns: [
          textColumn(x.label || 'Part'),
          valueColumn(y.label || 'Value', shown),
          { label: 'Share', format: 'percent', align: 'end' },
        ],
        rows: shares.map(({ label, value, share }) => [label, value, share]),
      },
      notes: [
        ...notes,
        ...unlistedNote(source, field, `this ${form}, so its shares are of the listed categories`),
        'Shares are of the total shown, worked out by Kelm Studio.',
      ],
    }
  }

export const pie = whole('pie', { most: 7, words: 'seven', folds: true })
export const donut = whole('donut', { most: 5, words: 'five', folds: false })
