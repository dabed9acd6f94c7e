import type { Foundation } from '../foundation'
import { findingWords } from '../model/finding-words'
import { wordsToText } from '../model/words'
import { findingsFromRefusal } from '../model/findings'

/** Says what the cluster refused, and the first thing that it found wrong. */
export function notifyRefusal(notify: Foundation['notify'], error: unknown, headline: string): void {
  const [finding] = findingsFromRefusal(error, []).findings
  const title = finding && wordsToText(findingWords(finding).title)
  notify({ title: headline, text: title, tone: 'red' })
}
