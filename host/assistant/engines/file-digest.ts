import { createHash } from 'node:crypto'
import type { BinaryLike } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'

export const digestOf = (bytes: BinaryLike): string => createHash('sha256').update(bytes).digest('hex')

/** Never holds the file whole: engines' programs have hundreds of megabytes. */
export async function fileDigest(file: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(file), hash)
  return hash.digest('hex')
}
