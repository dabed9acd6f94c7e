import { escapeHtml } from '#components/format/escape-html'
import type { Foundation } from '../foundation'
import { findingWords } from '../validation/finding-words'
import { wordsToText } from '../validation/words'
import { findingsFromRefusal } from './findings'

/** Says what the cluster refused, and the first thing that it found wrong. */
export function notifyRefusal(notify: Foundation['notify'], error: unknown, headline: string): void {
  const [finding] = findingsFromRefusal(error, []).findings
  const title = finding && wordsToText(findingWords(finding).title)
  notify(`<strong>${escapeHtml(headline)}</strong>${title ? `<br />${escapeHtml(title)}` : ''}`, 'red')
}
