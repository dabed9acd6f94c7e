import { rowForEnter, type EnterTakes, type Pick } from './pick'

/** For tests: the name of each row, with "> " before the one that Enter takes. */
export function rowsOf(picks: readonly Pick[], takes: EnterTakes = 'result'): string[] {
  const taken = rowForEnter(picks, takes)
  return picks.map(({ name, isChosen }, at) => `${at === taken ? '> ' : ''}${name}${isChosen ? ' ✓' : ''}`)
}
