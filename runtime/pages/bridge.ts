import { bridgeMessage } from './bridge-messages'
import type { Context, Frames } from '../browser/frames'
import type { Grants } from './grants'
import { documentAddress } from './page'
import type { Shown } from './page'
import type { Bridge, Sender } from '../types'

interface Call {
  id?: number
  ch: string
  args: unknown[]
}

export function createBridge({ shown, grants }: { shown: Shown; grants: Grants }) {
  const handlers = new Map<string, (from: Sender, ...args: unknown[]) => unknown>()
  const listeners = new Map<string, Set<(from: Sender, ...args: unknown[]) => void>>()

  const readArgument = (value: unknown) => {
    const bytes = (value as { $bytes?: unknown } | null)?.$bytes
    return typeof bytes === 'string' ? new Uint8Array(Buffer.from(bytes, 'base64')) : value
  }

  /** The sender is what the browser says of the frame; nothing in the message itself can claim to be another. */
  const receive = async (frames: Frames, context: Context, text: string) => {
    const owner = shown.owner(frames, context.frame)
    if (!owner || owner.page.bridge === 'none') return
    const { page, top } = owner
    const from: Sender = { page, frame: { url: documentAddress(frames, context.frame), top } }
    const { id, ch, args } = JSON.parse(text) as Call
    const given = args.map(readArgument)
    if (id === undefined) {
      for (const listener of listeners.get(ch) ?? []) listener(from, ...given)
      return
    }
    const answer = await (async () => handlers.get(ch)?.(from, ...given))().then(
      (ok) => ({ id, ok }),
      (error: unknown) => ({ id, err: error instanceof Error ? error.message : String(error) }),
    )
    // The page may ask its cluster as soon as it has the answer, so the grants have to be in force before.
    await grants.settled(page)
    frames.run(context, bridgeMessage(answer)).catch(() => {})
  }

  const bridge: Bridge = {
    handle: (channel, answer) => void handlers.set(channel, answer),
    on(channel, listener) {
      const known = listeners.get(channel) ?? new Set()
      listeners.set(channel, known.add(listener))
      return () => void known.delete(listener)
    },
  }
  return { bridge, receive }
}
