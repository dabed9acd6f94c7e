import type { Extension } from './extension'

const WITHOUT_BODY = [204, 205, 304]

/**
 * `fetch` by way of the browser, which knows the operator's proxy and trusts their certificates: what the windows
 * reach, the host process reaches too. It sends no cookies, and nothing of an answer stays on the disk.
 */
export function createFetch(extension: () => Promise<Extension>): typeof fetch {
  let lastId = 0

  return async (address, { method, headers, body, redirect, signal } = {}) => {
    const { call, obstacleTo } = await extension()
    const id = ++lastId
    const { href } = new URL(String(address))
    const leave = () => void call('leaveAnswer', id).catch(() => {})
    const left = new Promise<never>((_, reject) => {
      const abort = () => {
        leave()
        reject(signal!.reason as Error)
      }
      if (signal?.aborted) abort()
      else signal?.addEventListener('abort', abort, { once: true })
    })

    const asked = call('request', id, href, { method, headers: [...new Headers(headers)], body, redirect }).catch(
      async () => {
        leave()
        const obstacle = signal?.aborted ? null : await obstacleTo(href)
        throw new TypeError(obstacle ?? 'the address was not reached')
      },
    )
    const status = await Promise.race([asked, left])
    // The browser keeps to itself where a redirect leads that it was not to follow.
    if (status === 0) throw new TypeError('the answer leads elsewhere')
    const pieces = new ReadableStream<Uint8Array>({
      async pull(stream) {
        const piece = call('readAnswer', id).catch(() => {
          throw new TypeError('the answer broke off')
        })
        const { base64, isLast } = await Promise.race([piece, left])
        if (base64) stream.enqueue(Buffer.from(base64, 'base64'))
        if (isLast) stream.close()
      },
      cancel: leave,
    })
    return new Response(WITHOUT_BODY.includes(status) ? null : pieces, { status })
  }
}
