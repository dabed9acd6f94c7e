import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { extname, join, posix, relative, sep } from 'node:path'
import type { Served } from '#runtime/types'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.md': 'text/markdown; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
}

/**
 * What the studio's pages may load. Whatever runs in them reaches the saved sessions, so a text of a cluster that slips
 * into the markup must neither run nor call out. Scripts that stand in the page itself are named by their content.
 */
function contentPolicy(page: string): string {
  const inline = [...page.matchAll(/<script>([^]*?)<\/script>/g)].map(
    ([, script]) => `'sha256-${createHash('sha256').update(script!).digest('base64')}'`,
  )
  return [
    "default-src 'self'",
    `script-src 'self' ${inline.join(' ')}`,
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "media-src 'self' blob:",
    "font-src 'self' data:",
    // Clusters: local ones listen on port 8000. Maps come by https as well.
    "connect-src 'self' https: wss: http://*:8000 ws://*:8000",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')
}

/**
 * Serves the page bundle. Whatever names no file of it is a route of the studio, so it gets the start page. Without a
 * start page the request fails, and the window says why (see the window diagnostics).
 */
export function createAppScheme(dist: string): (url: string) => Promise<Served> {
  return async (url) => {
    const wanted = join(dist, posix.normalize(decodeURIComponent(new URL(url).pathname)))
    // After decoding, a path can still hold the separators of another system.
    const inside = relative(dist, wanted)
    if (inside === '..' || inside.startsWith(`..${sep}`)) {
      return {
        status: 403,
        headers: { 'Content-Type': 'text/plain' } as Record<string, string>,
        body: Buffer.from('Forbidden'),
      }
    }
    const found = await stat(wanted).catch(() => null)
    const file = found?.isFile() ? wanted : join(dist, 'index.html')
    const type = TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
    const body = await readFile(file)
    // Scripts get the policy too: a worker follows the one that came with its script.
    const policy = contentPolicy(extname(file) === '.html' ? String(body) : '')
    return { status: 200, headers: { 'Content-Type': type, 'Content-Security-Policy': policy }, body }
  }
}
