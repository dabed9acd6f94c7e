import { escapeHtml } from '#components/format/escape-html'
import type { Foundation } from '../foundation'
import { findingsFromRefusal } from './findings'

/** Says what the cluster refused, and the first thing that it found wrong. */
export function notifyRefusal(notify: Foundation['notify'], error: unknown, headline: string): void {
  const [finding] = findingsFromRefusal(error, []).findings
  const title = finding && (finding.message ?? finding.code.replaceAll('_', ' '))
  notify(`<strong>${escapeHtml(headline)}</strong>${title ? `<br />${escapeHtml(title)}` : ''}`, 'red')
}
