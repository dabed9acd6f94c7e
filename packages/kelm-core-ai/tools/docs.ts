import MiniSearch from 'minisearch'
import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { count, needed, text, textOrTexts } from '../arguments'
import { Refusal } from '../refusals'
import { defineTool } from '../tool'

interface Doc {
  /** Below the folder of all documents, with "/". */
  path: string
  title: string
  headings: string
  text: string
}

// The folder of the documents, as the sources see it and as the built process does.
const FOLDERS = ['../knowledge/docs', '../packages/kelm-core-ai/knowledge/docs'].map((path) =>
  join(import.meta.dirname, path),
)
/** Documents about one customer's cluster are found only by that customer's name. */
const CUSTOMERS = 'entity/'

let reading: Promise<{ docs: Map<string, Doc>; index: MiniSearch<Doc> }> | null = null

/** Read once: the documents don't change while the process runs. */
const library = () => (reading ??= readAll())

async function readAll() {
  const folder = FOLDERS.find((path) => existsSync(path))
  const names = folder ? await readdir(folder, { recursive: true }) : []
  const paths = names.filter((name) => name.endsWith('.md')).toSorted()
  const docs = await Promise.all(
    paths.map(async (name) => docOf(name.split(sep).join('/'), await readFile(join(folder!, name), 'utf8'))),
  )
  const index = new MiniSearch<Doc>({ idField: 'path', fields: ['title', 'headings', 'text', 'path'] })
  index.addAll(docs)
  return { docs: new Map(docs.map((doc) => [doc.path, doc])), index }
}

function docOf(path: string, content: string): Doc {
  const headings = [...content.matchAll(/^#+ +(.+)$/gm)].map(([, heading]) => heading!)
  return { path, title: headings[0] ?? path, headings: headings.slice(1).join('\n'), text: content }
}

/** The paragraph that says most about the words. */
function excerptOf({ text: content }: Doc, words: readonly string[]): string {
  const hits = (paragraph: string) => words.filter((word) => paragraph.toLowerCase().includes(word)).length
  const paragraphs = content.split(/\n\s*\n/).filter((paragraph) => !/^#+ [^\n]*$/.test(paragraph.trim()))
  const [best = ''] = paragraphs.toSorted((a, b) => hits(b) - hits(a))
  return best.trim().slice(0, 400)
}

export const docTools = [
  defineTool({
    name: 'search_docs',
    description: 'Finds documents about how Kelm works and how flows are written well. `get_doc` reads one.',
    args: {
      query: needed(text('What you want to know, in a few words.')),
      scope: textOrTexts('Only documents below this folder, or these folders.'),
      entity: text("Only documents about this customer's cluster."),
      limit: count('How many at most; 8 when left out.'),
    },
    async run({ query, scope = [], entity, limit = 8 }) {
      const { docs, index } = await library()
      const folders = (entity ? [`${CUSTOMERS}${entity}`] : [scope].flat()).map((one) => one.replace(/^\/+|\/+$/g, ''))
      const isAsked = (path: string) =>
        folders.length > 0
          ? folders.some((folder) => path.startsWith(`${folder}/`) || path === folder)
          : !path.startsWith(CUSTOMERS)
      const found = index.search(query, {
        prefix: true,
        fuzzy: 0.2,
        boost: { title: 4, headings: 2 },
        filter: ({ id }) => isAsked(String(id)),
      })
      const documents = found.slice(0, limit).map(({ id, terms }) => {
        const doc = docs.get(String(id))!
        return { path: doc.path, title: doc.title, excerpt: excerptOf(doc, terms) }
      })
      return { documents }
    },
  }),
  defineTool({
    name: 'get_doc',
    description: 'Reads one document.',
    args: { path: needed(text('Its path, as `search_docs` answers it.')) },
    async run({ path }) {
      // Looked up, not opened: no path leads out of the library.
      const doc = (await library()).docs.get(path.trim().replace(/^\/+/, ''))
      if (!doc) throw new Refusal('There is no such document. Find one with `search_docs`.')
      return { path: doc.path, title: doc.title, text: doc.text }
    },
  }),
]
