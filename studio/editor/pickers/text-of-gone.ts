import type { Notice } from '#core/notices/notify'
import { offerText } from '../drafts/typed-texts'

/** For a text whose block has gone while it was typed: there is nowhere left to keep it. */
export const textOfGone = (text: string): Notice => offerText('What you were typing into is gone.', text)
