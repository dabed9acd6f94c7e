import type { AttachmentTicket } from '#libs/assistant/conversations'
import { assistantSend, assistantStopTurn } from '#core/window/desktop'
import { addUserMessage, refuseUserMessage } from '../transcript/transcript'
import type { Conversations } from './conversations'
import type { PageBehind } from './page-behind'
import type { Setup } from './setup'
import type { Thread } from './thread'

const SEE_FILE = 'See the attached file.'
const SEE_FILES = 'See the attached files.'

const messageId = (): string => `msg-${Date.now().toString(36)}${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`

/** The operator's messages, as they go out, fail and go out again. */
export function createMessages({
  cluster,
  thread,
  conversations,
  page,
  setup,
}: {
  cluster: string
  thread: Thread
  conversations: Pick<Conversations, 'list' | 'reload'>
  page: Pick<PageBehind, 'context'>
  setup: Pick<Setup, 'refresh' | 'pick'>
}) {
  /** The text of the last message. */
  let last = ''

  /** `blueprint`: the one that the message is about, whatever page is behind the panel. */
  async function send(said: string, files: readonly AttachmentTicket[] = [], blueprint?: string): Promise<void> {
    const text = said.trim() || (files.length > 1 ? SEE_FILES : files.length ? SEE_FILE : '')
    if (!text) return
    const talk = thread.talk.value
    const place = blueprint ? { blueprint } : page.context()
    const context = { ...place, ...(files.length && { attachments: files.map(({ id }) => id) }) }
    const id = messageId()
    const named = files.map(({ name, kind }) => ({ name, kind }))
    addUserMessage(talk.transcript, text, talk.transcript.busy, id, named)
    last = text
    talk.isStarting = !conversations.list.value.find((entry) => entry.id === talk.id)?.live
    thread.toEnd()

    // The first message's answer names the conversation for the second.
    const before = talk.sending
    const sent = before.then(() => assistantSend(cluster, talk.id ?? '', text, context, id))
    talk.sending = sent
    const answer = await sent
    const isShown = thread.talk.value === talk
    if (answer.ok) {
      talk.id = answer.conversation
      if (isShown) void conversations.reload()
    } else {
      talk.unsentFiles.set(id, files)
      talk.isStarting = false
      refuseUserMessage(talk.transcript, id, answer.state ?? answer.reason ?? 'engine')
      if (isShown && answer.state && answer.state !== 'too-many') void setup.refresh()
    }
    if (isShown) thread.changed()
  }

  async function sendAgain(): Promise<void> {
    const item = thread.talk.value.transcript.items.findLast((item) => item.kind === 'user' && !item.cancelled)
    if (item?.kind === 'user') await send(item.text)
  }

  return {
    send,
    last: (): string => last,
    /** Also stops the helpers of a conversation. The events that follow show what came of it. */
    async stop(conversation: string | null = null): Promise<void> {
      const talk = thread.talk.value
      // A new conversation gets its name with the answer to its first message.
      if (!conversation && !talk.id) await talk.sending
      const id = conversation ?? talk.id
      if (id) await assistantStopTurn(cluster, id)
    },
    sendAgain,
    async sendAgainOn(engine: string): Promise<void> {
      if (await setup.pick('engine', engine)) await sendAgain()
    },
  }
}

export type Messages = ReturnType<typeof createMessages>
