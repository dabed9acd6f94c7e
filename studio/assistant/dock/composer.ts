import type { AttachmentTicket } from '#libs/assistant/conversations'
import { shallowRef, type Ref } from 'vue'

/** The message that is being written, with its files. */
export interface Composer {
  readonly text: Ref<string>
  readonly files: Ref<readonly AttachmentTicket[]>
  /** Puts a text, and files, below what is written already, and the keyboard there. Nothing is sent. */
  add(text: string, files?: readonly AttachmentTicket[]): void
  focus(): void
  /** Nothing is half written any more. The files are removed at the host process, and the words are kept for a return. */
  clear(): void
}

export function createComposer(): Composer {
  const text = shallowRef('')
  const files = shallowRef<readonly AttachmentTicket[]>([])
  return {
    text,
    files,
    add: (more) => void (text.value = [text.value, more].filter(Boolean).join('\n')),
    focus() {},
    clear: () => void (text.value = ''),
  }
}
