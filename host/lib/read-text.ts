export class TooLongError extends Error {}

/**
 * The text of an answer, if it isn't longer than it may be. A cluster could send without end, or little that unpacks to
 * gigabytes, and all windows wait while this process takes it in.
 */
export async function readText({ body }: Response, mostBytes: number): Promise<string> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of (body ?? []) as AsyncIterable<Uint8Array>) {
    size += chunk.length
    // Leaving the loop ends the request.
    if (size > mostBytes) throw new TooLongError('the answer is too long')
    chunks.push(chunk)
  }
  return new TextDecoder().decode(Buffer.concat(chunks))
}
