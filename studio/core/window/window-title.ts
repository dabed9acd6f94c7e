const PRODUCT = 'Kelm Studio'
const PRODUCTION = ' (production)'

const trimmed = (text: unknown): string => (typeof text === 'string' ? text.trim() : '')
const hostName = (host: unknown): string => trimmed(host).toLowerCase()

export function setWindowTitle(title: unknown, host: unknown): string {
  const text = [trimmed(title), hostName(host), PRODUCT].filter(Boolean).join(' · ')
  if (typeof document !== 'undefined') document.title = text
  return text
}

/** The title with its host marked as a production cluster; marking it again changes nothing. */
export function markProductionTitle(title: unknown, host: unknown): string {
  const text = typeof title === 'string' ? title : ''
  const name = hostName(host)
  const lower = text.toLowerCase()
  const at = name ? lower.lastIndexOf(name) : -1
  if (at < 0 || text.includes(PRODUCTION)) return text
  // Counted from the end: lower-casing makes some letters of a title longer.
  const end = text.length - (lower.length - at - name.length)
  return text.slice(0, end) + PRODUCTION + text.slice(end)
}
