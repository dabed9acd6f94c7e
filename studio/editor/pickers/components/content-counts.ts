import { copyName } from '../../ground/component-blocks/markup'
import type { ActionRecord, ContentPin } from '../../model/records'
import type { Fields } from '../block-change'

/** A popup that adds one pin or copy to a content of a component, or removes the last one. */
export interface ContentPopup {
  readonly heading: string
  readonly hint: string
  readonly counts: 'extended_pins' | 'duplicate_count'
  readonly by: 1 | -1
  /** The description of the step to undo. */
  readonly done: string
}

const pins = { counts: 'extended_pins' } as const
const copies = { counts: 'duplicate_count' } as const

/** The popups that change a content, by popup type. */
export const CONTENT_POPUPS: Readonly<Record<string, ContentPopup>> = {
  uicomponentsAddContentPin: {
    ...pins,
    by: 1,
    heading: 'UI Components: Add Content Pin',
    done: 'Added content pin',
    hint: 'Select the content you want to extend',
  },
  uicomponentsRemoveContentPin: {
    ...pins,
    by: -1,
    heading: 'UI Components: Remove Content Pin',
    done: 'Removed content pin',
    hint: 'Select the content you want to remove a pin from',
  },
  uicomponentsAddDuplicateContent: {
    ...copies,
    by: 1,
    heading: 'UI Components: Duplicate Content',
    done: 'Duplicated content',
    hint: 'Select the content you want to duplicate',
  },
  uicomponentsRemoveDuplicateContent: {
    ...copies,
    by: -1,
    heading: 'UI Components: Remove Content Pin',
    done: 'Removed duplicated content',
    hint: 'Select the content you want to remove a pin from',
  },
}

const canChange =
  ({ counts, by }: ContentPopup) =>
  (pin: ContentPin) =>
    by > 0 || (pin[counts] ?? 0) > 0

/** The names of the contents that the popup can change. */
export const contentsFor = ({ content_pins = [] }: ActionRecord, popup: ContentPopup): string[] =>
  content_pins.filter(canChange(popup)).flatMap(({ content }) => content ?? [])

/** Changes the number of pins or copies of a content. With the last copy the settings of its elements go too. */
export function changeContent(block: ActionRecord, popup: ContentPopup, content: string): Fields {
  const { content_pins = [] } = block
  const at = content_pins.findIndex((pin) => pin.content === content && canChange(popup)(pin))
  if (at < 0) return {}
  const { [popup.counts]: count = 0, ...pin } = content_pins[at]!
  const left = count + popup.by
  const fields = { content_pins: content_pins.with(at, left > 0 ? { ...pin, [popup.counts]: left } : pin) }
  return popup.counts === 'duplicate_count' && popup.by < 0
    ? { ...fields, ...withoutElement(block, copyName(content, count)) }
    : fields
}

function withoutElement(block: ActionRecord, element: string): Fields {
  const without = (list: 'attributes' | 'styling') => {
    const left = block[list]?.filter((entry) => entry.element !== element)
    return { [list]: left?.length ? left : undefined }
  }
  return { ...without('attributes'), ...without('styling') }
}
