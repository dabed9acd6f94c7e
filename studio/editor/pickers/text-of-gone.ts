import { copyText } from '#components/copy-text'
import { excerpt } from '#components/format/texts'
import type { Notice } from '#core/notify'

/** For a text whose block has gone while it was typed: there is nowhere left to keep it. */
export const textOfGone = (text: string): Notice => ({
  text: `What you were typing into is gone. Your text was: “${excerpt(text)}” Click here to copy it.`,
  tone: 'yellow',
  seconds: 30,
  click: () => void copyText(text),
})
