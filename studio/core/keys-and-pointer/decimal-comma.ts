const writesCommas = (language: string): boolean => new Intl.NumberFormat(language).format(0.5).includes(',')

/**
 * Half the world writes "3,5", of which the browser leaves out the comma in a number field: 35. The other half writes
 * "1,500" and means thousands, so the languages that the operator reads decide. Fields of whole numbers have no use for it.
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
