/** Rows that come in place of what had the keyboard take it: the chosen one, or the first. */
export const vFocusRows = {
  mounted: (rows: HTMLElement): void =>
    (rows.querySelector<HTMLElement>('.is-active') ?? rows.querySelector('button'))?.focus({ preventScroll: true }),
}
