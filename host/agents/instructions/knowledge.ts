import { messageOf } from '#libs/values'
import { readdirSync, readFileSync } from 'node:fs'
import { resolve, sep } from 'node:path'
import type { Logger } from '../../lib/types'
import type { Knowledge, Resource } from '../mcp/protocol'

const SCHEME = 'kelm-knowledge://'
const TYPE = 'text/markdown'

/** Documents that agents don't get: guesses and matters of single customers are nothing to build on. */
const UNSERVED = /open-questions|unknowns-and-questions|^(entity|production-analysis)\//

/** The file of a document, or null for a path that leads anywhere else. */
export function docPathFor(root: string, path: unknown): string | null {
  if (typeof path !== 'string' || !path.endsWith('.md') || /^\/|[\\\0]/.test(path)) return null
  const file = resolve(root, path)
  return file.startsWith(resolve(root) + sep) ? file : null
}

/** The AI core's documents. They come with the application, so that agents have them without a session too. */
export function createKnowledge({ docsRoot, log }: { docsRoot: string; log: Logger }): Knowledge {
  let resources: Resource[] | null = null

  const read = (path: string): string | null => {
    const file = docPathFor(docsRoot, path)
    try {
      return file && readFileSync(file, 'utf8')
    } catch (error) {
      log.warn('could not read knowledge document', `${path}:`, messageOf(error))
      return null
    }
  }

  function load(): Resource[] {
    let paths: string[] = []
    try {
      paths = readdirSync(docsRoot, { recursive: true, encoding: 'utf8' })
        .map((path) => path.replaceAll(sep, '/'))
        .filter((path) => path.endsWith('.md') && !UNSERVED.test(path))
        .toSorted()
    } catch (error) {
      log.warn('knowledge corpus unreadable at', `${docsRoot}:`, messageOf(error))
    }
    log.info('knowledge corpus:', paths.length, 'documents')
    return paths.map((path) => ({
      uri: SCHEME + path,
      name: /^#[ \t]+(.*\S)/m.exec(read(path) ?? '')?.[1] ?? path,
      description: path,
      mimeType: TYPE,
    }))
  }

  const list = (): Resource[] => (resources ??= load())
  return {
    list,
    read(uri) {
      // Only listed documents can be read, so that no address leads to one that isn't served.
      const found = list().find((resource) => resource.uri === uri)
      const text = found ? read(found.description) : null
      return found && text !== null ? { uri: found.uri, mimeType: TYPE, text } : null
    },
  }
}
