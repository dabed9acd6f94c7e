/** Gives the keyboard to rows that replace the element that had it: to the chosen row, or the first. */
export const vFocusRows = {
  mounted: (rows: HTMLElement): void =>
    (rows.querySelector<HTMLElement>('.is-active') ?? rows.querySelector('button'))?.focus({ preventScroll: true }),
}
