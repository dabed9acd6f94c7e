import { reasonOf } from '#components/form/refusal'
import type { Foundation } from '../../ground/foundation'
import { findingWords } from '../../model/finding-words'
import { wordsToText } from '../../model/words'
import { findingsFromRefusal } from '../../model/findings'

/** Says what the cluster refused, and the first thing that it found wrong, or its reason. */
export function notifyRefusal(notify: Foundation['notify'], error: unknown, headline: string): void {
  const [finding] = findingsFromRefusal(error, []).findings
  const reason = error ? reasonOf(error, 'change') : undefined
  notify({ title: headline, text: finding ? wordsToText(findingWords(finding).title) : reason, tone: 'red' })
}
