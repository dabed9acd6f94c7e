import { createHash } from 'node:crypto'
import type { BinaryLike } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'

export const sha256 = (bytes: BinaryLike): string => createHash('sha256').update(bytes).digest('hex')

/** Never holds the file whole: engines' programs have hundreds of megabytes. */
export async function sha256OfFile(file: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(file), hash)
  return hash.digest('hex')
}
