import { MAX_MESSAGE_CHARS, type AttachmentTicket } from '#libs/assistant/conversations'
import type { Lifetime } from '#core/events/lifetime'
import { computed, nextTick, shallowRef, watch, type ComputedRef, type Ref } from 'vue'
import { createAttachments, type Attachments } from './attachments'
import { keepWords } from './kept-words'
import type { Messages } from './messages'
import type { Talk } from './talk'
import type { Thread } from './thread'

/** The message that is being written, with its files. */
export interface Composer {
  readonly text: Ref<string>
  readonly files: Readonly<Ref<readonly AttachmentTicket[]>>
  readonly attachments: Attachments
  /** The field for the text, while it is drawn. */
  readonly field: Ref<HTMLTextAreaElement | null>
  readonly canSend: ComputedRef<boolean>
  /** The sentence that says so of a message that can't be sent for its length, else an empty text. */
  readonly tooLong: ComputedRef<string>
  /** The Assistant or one of its helpers is at work, and can be stopped. */
  readonly canStop: ComputedRef<boolean>
  /** Puts a text, and files, below what is written already, and the keyboard there. Nothing is sent. */
  add(text: string, files?: readonly AttachmentTicket[]): void
  focus(): void
  /**
   * Sends what a button of the panel says; `blueprint` is the one that it stands with. The button goes away when it is
   * pressed, so the keyboard goes to the field.
   */
  say(words: string, blueprint?: string): void
  /** Stops the conversation with its helpers, or one helper. As with `say`, the keyboard goes to the field. */
  stop(helper?: string): void
  /**
   * Sends the message, once its files are at the host process and the history of its conversation is there. Until then
   * it stays in the box.
   */
  send(): void
  /** Before a new conversation: the files are removed at the host process, and the words are kept for a return. */
  clear(): void
  /** Deletes the words that are kept for a conversation. */
  forget(conversation: string): void
  /** Deletes the words that are kept for conversations that went while nobody looked. */
  tidyUp(isGone: (conversation: string) => Promise<boolean>): Promise<void>
}

export function createComposer({
  cluster,
  thread,
  messages,
  lifetime,
}: {
  cluster: string
  thread: Pick<Thread, 'talk' | 'read'>
  messages: Pick<Messages, 'send' | 'stop'>
  lifetime: Pick<Lifetime, 'own' | 'after'>
}): Composer {
  const text = shallowRef('')
  const field = shallowRef<HTMLTextAreaElement | null>(null)
  const attachments = createAttachments({ cluster, lifetime })
  const { files, arriving } = attachments
  const words = keepWords({ text, thread, lifetime })
  const tooLong = computed(() => {
    const { length } = text.value.trim()
    if (length <= MAX_MESSAGE_CHARS) return ''
    const [has, most] = [length, MAX_MESSAGE_CHARS].map((count) => count.toLocaleString('en'))
    return `This is too long to send: it has ${has} characters, and a message takes ${most} at most.`
  })
  const countFiles = () => files.value.length + arriving.value.length
  /** A message that waits to be sent. */
  let due: { talk: Talk; text: string; files: number } | null = null

  /**
   * Sends the waiting message if nothing holds it back any more. What was typed below it meanwhile stays in the box. So
   * does the message itself if it was changed, or if one of its files was refused.
   */
  function sendDue(): void {
    if (!due || due.talk.held || arriving.value.length) return
    const { talk, text: said, files: count } = due
    due = null
    if (talk !== thread.talk.value || !text.value.startsWith(said) || count > files.value.length) return
    text.value = text.value.slice(said.length).trimStart()
    void messages.send(said, attachments.take())
  }
  lifetime.own(watch(arriving, sendDue))

  function focus(): void {
    void nextTick(() => field.value?.focus())
  }

  return {
    text,
    files,
    attachments,
    field,
    canSend: computed(() => Boolean(text.value.trim() || countFiles())),
    tooLong,
    canStop: thread.read(({ transcript, lanes, lead }) => {
      const helpers = lead ? [] : [...lanes.values()].map((lane) => lane.transcript)
      return transcript.busy || helpers.some(({ busy, questions }) => busy || questions.length)
    }),
    add(more, moreFiles = []) {
      text.value = [text.value.trimEnd(), more].filter(Boolean).join('\n')
      attachments.add(moreFiles)
      void nextTick(() => field.value?.setSelectionRange(text.value.length, text.value.length))
      focus()
    },
    focus,
    say(words, blueprint) {
      void messages.send(words, [], blueprint)
      focus()
    },
    stop(helper) {
      void messages.stop(helper)
      focus()
    },
    send() {
      if (tooLong.value) return
      const talk = thread.talk.value
      due = { talk, text: text.value, files: countFiles() }
      sendDue()
      if (due) void talk.whenLoaded.then(sendDue)
    },
    clear() {
      due = null
      words.putAway()
      attachments.clear()
    },
    forget: words.forget,
    tidyUp: words.tidyUp,
  }
}
