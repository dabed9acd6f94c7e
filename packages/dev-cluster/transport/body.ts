import type { IncomingMessage } from 'node:http'
import { ApiError } from '../errors'
import { LARGEST_FILE } from '../resources/assets'
import type { UploadedFile } from '../routes'

export const LARGEST_BODY = 16 * 1024 * 1024
/** Room for what a form holds beside the file in it. */
const FORM_EXTRA = 64 * 1024

export interface Body {
  body: unknown
  files: UploadedFile[]
}

export async function readBody(request: IncomingMessage): Promise<Body> {
  const type = request.headers['content-type'] ?? ''
  if (type.startsWith('multipart/form-data')) {
    const data = await readAll(request, LARGEST_FILE + FORM_EXTRA, 'FILE_TOO_LARGE')
    return { body: {}, files: await filesIn(data, type) }
  }
  const data = await readAll(request, LARGEST_BODY, 'REQUEST_BODY_TOO_LARGE')
  if (data.length === 0) return { body: {}, files: [] }
  try {
    return { body: JSON.parse(data.toString()), files: [] }
  } catch {
    throw new ApiError('INVALID_BODY', { reason: 'The body is not JSON' })
  }
}

/** Reads a body to its end, even when it is too large: a sender that is cut off in the middle never sees the answer. */
export async function readAll(request: IncomingMessage, limit: number, refusedWith: string): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size <= limit) chunks.push(chunk)
  }
  if (size > limit) throw new ApiError(refusedWith, {}, 413)
  return Buffer.concat(chunks)
}

async function filesIn(data: Buffer, type: string): Promise<UploadedFile[]> {
  const form = await new Response(new Uint8Array(data), { headers: { 'content-type': type } }).formData().catch(() => {
    throw new ApiError('INVALID_BODY', { reason: 'The form cannot be read' })
  })
  const parts = [...form].filter((part): part is [string, File] => typeof part[1] !== 'string')
  return Promise.all(
    parts.map(async ([field, file]) => ({
      field,
      filename: file.name,
      type: file.type,
      data: Buffer.from(await file.arrayBuffer()),
    })),
  )
}
