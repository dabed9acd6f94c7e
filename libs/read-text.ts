export class TooLongError extends Error {}

/**
 * The text of an answer, if it isn't longer than it may be. A cluster could send without end, or little that unpacks to
 * gigabytes, and whoever takes that in stands still or runs out of memory.
 */
export async function readText({ body }: Response, mostBytes: number): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  let size = 0
  for await (const chunk of (body ?? []) as AsyncIterable<Uint8Array>) {
    size += chunk.length
    // Leaving the loop ends the request.
    if (size > mostBytes) throw new TooLongError('the answer is too long')
    text += decoder.decode(chunk, { stream: true })
  }
  return text + decoder.decode()
}
