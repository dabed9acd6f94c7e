const writesCommas = (language: string): boolean => new Intl.NumberFormat(language).format(0.5).includes(',')

/**
 * Takes a typed decimal comma as a point, since number fields drop it: "3,5" would become 35. Elsewhere "1,500" means
 * thousands, so the languages that the operator reads decide. Fields for whole numbers are left alone.
 */
export function takeDecimalCommas(page: Document): void {
  page.addEventListener('beforeinput', (event) => {
    const { target, data } = event as InputEvent
    const number = data?.replace(/,(?!\d{3}(\D|$))/, '.')
    if (!number || number === data || !(target as Element).matches('input[type="number"][step="any"]')) return
    if (!navigator.languages.some(writesCommas)) return
    event.preventDefault()
    page.execCommand('insertText', false, number)
  })
}
