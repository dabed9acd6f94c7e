/** Lets up and down go through the entries of a menu, and on from either end. */
export const vMenuKeys = {
  mounted: (menu: HTMLElement): void =>
    menu.addEventListener('keydown', (event) => {
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
      if (!step) return
      event.preventDefault()
      const entries = [...menu.querySelectorAll('button')]
      const at = entries.indexOf(document.activeElement as HTMLButtonElement)
      entries.at((at < 0 && step < 0 ? at : at + step) % entries.length)?.focus()
    }),
}
