import { listOf, numberOf, valueAt } from '#components/format/row'
import { relativeTime } from '#components/table/cells/values'
import { isObject, textOf } from '#libs/values'

/** Directories by name, each with the directories in it. */
export type Tree = Map<string, Tree>

export interface Directories {
  readonly tree: Tree
  /** The times of each directory's newest file, by the directory's path without the "/" in front. */
  readonly modified: ReadonlyMap<string, number>
}

export const PARENT = '..'
/** The seconds by which the clocks of cluster and computer may differ. */
const CLOCK_DIFFERENCE = 3600

/** The number of directories that are asked for first. All of them are asked for only if there are more. */
const USUAL = 100
const ALL = 10_000

const directoriesSearch = (size: number) => ({
  aggs: {
    directories: {
      terms: { field: 'directory.keyword', size, order: { _count: 'desc' } },
      aggs: { modified: { max: { field: '_meta.updated' } } },
    },
  },
})

const aggregationsIn = (answer: unknown) => (isObject(answer) ? (answer.aggregations ?? answer) : {})

export async function loadDirectories(search: (body: object) => Promise<unknown>): Promise<Directories> {
  const answer = await search(directoriesSearch(USUAL))
  const left = numberOf(valueAt(aggregationsIn(answer), 'directories.sum_other_doc_count'))
  return readDirectories(left > 0 ? await search(directoriesSearch(ALL)) : answer)
}

const segmentsOf = (directory: string) => directory.split('/').filter(Boolean)

export function readDirectories(answer: unknown): Directories {
  const found = aggregationsIn(answer)
  const tree: Tree = new Map()
  const modified = new Map<string, number>()
  for (const bucket of listOf(valueAt(found, 'directories.buckets'))) {
    const segments = segmentsOf(textOf(valueAt(bucket, 'key')))
    if (segments.length > 0) modified.set(segments.join('/'), numberOf(valueAt(bucket, 'modified.value')))
    let level = tree
    for (const name of segments) {
      if (!level.has(name)) level.set(name, new Map())
      level = level.get(name)!
    }
  }
  return { tree, modified }
}

/** The entries that the list shows above the files: the way back, and the names of the directories. */
export function entriesOf({ tree }: Directories, directory: string): string[] {
  const segments = segmentsOf(directory)
  const node = segments.reduce<Tree | undefined>((level, name) => level?.get(name), tree)
  const names = [...(node?.keys() ?? [])].filter((name) => name !== PARENT).toSorted()
  return [...(segments.length > 0 ? [PARENT] : []), ...names]
}

export function entryPath(directory: string, entry: string): string {
  const segments = segmentsOf(directory)
  return `/${(entry === PARENT ? segments.slice(0, -1) : [...segments, entry]).join('/')}`
}

/** The age of the newest file in the directory, or anywhere below it. */
export function lastModified({ modified }: Directories, directory: string, entry: string): string {
  const path = entryPath(directory, entry).slice(1)
  const times = [...modified].filter(([key]) => key === path || key.startsWith(`${path}/`)).map(([, time]) => time)
  const newest = Math.max(0, ...times)
  const now = Date.now() / 1000
  if (entry === PARENT || !newest || newest > now + CLOCK_DIFFERENCE) return ' -- '
  return relativeTime(Math.min(newest, now))
}

/** The way from the root to a directory. */
export const crumbsOf = (directory: string): { name: string; path: string }[] =>
  segmentsOf(directory).map((name, i, all) => ({ name, path: `/${all.slice(0, i + 1).join('/')}` }))

export const directoryTitle = (directory: string): string => (directory === '/' ? 'Root Directory' : directory)

// In addresses "@" stands for "/". An "@" that belongs to a name is written as "%40" there, and so "%" as "%25".
export const directoryInAddress = (directory: string): string =>
  segmentsOf(directory)
    .map((name) => name.replace(/[%@]/g, encodeURIComponent))
    .join('@')
export const directoryFromAddress = (text: unknown): string =>
  `/${textOf(text)
    .split('@')
    .filter(Boolean)
    .map((name) => name.replace(/%(?:25|40)/g, decodeURIComponent))
    .join('/')}`
