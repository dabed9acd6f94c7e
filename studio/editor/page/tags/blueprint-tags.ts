import { deleting, Refused } from '#components/form/refusal'
import { saveBesideOthers } from '#components/form/save-beside-others'
import type { Foundation } from '../../ground/foundation'
import { getBlueprint } from '../../canvas/loading/blueprint-record'
import type { BlueprintRecord, RecordMeta } from '../../model/records'
import { filledEntries } from '../../model/setting-rows/line-texts'

export interface BlueprintTag {
  readonly _meta?: RecordMeta
  readonly name?: string
  /** The name of a kind of block, whose colour the tag has, or any other colour. */
  readonly color?: string
}

const PATH = '_system/blueprinttags'
/** Number of found tags that are listed. */
const MOST = 50

const tagsIn = (answer: unknown) => filledEntries(answer) as readonly BlueprintTag[]
export const guidOf = ({ _meta }: BlueprintTag): string => _meta?.guid ?? ''

/** Reads and changes the tags of the open blueprint, and those of its cluster. */
export function createBlueprintTags({ cluster, state }: Pick<Foundation, 'cluster' | 'state'>) {
  const { guid } = state.blueprint!._meta
  const address = `blueprints/apply/${encodeURIComponent(guid)}`
  const tagPath = (tag: BlueprintTag) => `${PATH}/${encodeURIComponent(guidOf(tag))}`
  const own = (): readonly BlueprintTag[] => state.blueprint?.tags ?? []
  const isOn = (tag: BlueprintTag): boolean => own().some((other) => guidOf(other) === guidOf(tag))

  async function search(...must: readonly object[]): Promise<readonly BlueprintTag[]> {
    const body = { sort: { 'name.keyword': 'desc' }, bool: { must }, limit: MOST }
    return tagsIn(await cluster.request('POST', `${PATH}/search`, { body }))
  }

  /**
   * Finds tags whose names begin so. The exact name comes last on the cluster, so with many results it is looked up by
   * itself: if it weren't listed, the tag would be made twice.
   */
  async function searchName(name: string): Promise<readonly BlueprintTag[]> {
    const found = await search({
      simple_query_string: {
        query: `${name}*`,
        fields: ['name'],
        analyze_wildcard: true,
        default_operator: 'and',
      },
    })
    if (found.length < MOST || found.some((tag) => tag.name === name)) return found
    return [...(await search({ term: { 'name.keyword': { value: name } } })), ...found]
  }

  function show(tags: readonly BlueprintTag[]): void {
    if (state.blueprint?._meta.guid === guid) state.blueprint = { ...state.blueprint, tags } as BlueprintRecord
  }

  /** Changes from here that may not have lasted, by the tag's guid. Null for a tag that was taken off. */
  const changed = new Map<string, BlueprintTag | null>()
  /** The tags before these changes. */
  let known = own()
  let newest: Promise<void>

  function withChanges(tags: readonly BlueprintTag[]): readonly BlueprintTag[] {
    const now = new Map([...tags.map((tag) => [guidOf(tag), tag] as const), ...changed])
    return [...now.values()].filter((tag) => tag !== null)
  }
  const lacksChanges = (tags: readonly BlueprintTag[]) =>
    [...changed].some(([guid, tag]) => tags.some((other) => guidOf(other) === guid) === (tag === null))

  /**
   * Puts a tag on the blueprint, or takes it off. The change is shown at once, and applied to the cluster's present
   * list, since others change tags too. A colleague's change at the same moment may undo it; it is repeated then,
   * without anybody waiting for that.
   */
  function change(tag: BlueprintTag, isOn = true): Promise<void> {
    if (!changed.size) known = own()
    changed.set(guidOf(tag), isOn ? tag : null)
    show(withChanges(own()))
    const turn = new Promise<void>((resolve, reject) => {
      function giveBack(error: unknown): void {
        changed.delete(guidOf(tag))
        show(withChanges(known))
        reject(error)
      }
      const saved = saveBesideOthers<readonly BlueprintTag[]>({
        read: async () => (await getBlueprint(cluster, guid, false)).tags,
        newerIn: () => [],
        async write(tags) {
          const value = withChanges(tags)
          await cluster.request('PUT', address, { body: [{ type: 'set.field', key: 'tags', value }] })
          show(withChanges(value))
          resolve()
        },
        isUndone: (tags) => turn === newest && lacksChanges(tags),
      })
      saved.then(
        (tags = own()) => {
          if (turn !== newest) return
          changed.clear()
          show(tags)
        },
        // A later change includes this one, so its outcome counts.
        (error: unknown) => (turn === newest ? giveBack(error) : newest.then(resolve, giveBack)),
      )
    })
    return (newest = turn)
  }

  return {
    own,
    isOn,

    /** Finds tags. Those of the blueprint are always included, even if the cluster lists others. */
    async find(text: string): Promise<readonly BlueprintTag[]> {
      const found = text ? await searchName(text.toLowerCase()) : tagsIn(await cluster.request('GET', `${PATH}/search`))
      const isListed = (tag: BlueprintTag) => found.some((other) => guidOf(other) === guidOf(tag))
      return [...found, ...own().filter((tag) => !isListed(tag))]
    },

    toggle: (tag: BlueprintTag): Promise<void> => change(tag, !isOn(tag)),

    async create(text: string): Promise<BlueprintTag> {
      const body = { blueprint_guid: guid, name: text.toLowerCase() }
      const tag = (await cluster.request('POST', PATH, { body })) as BlueprintTag
      await change(tag)
      return tag
    },

    /** Saves a tag, and its copy on the blueprint. */
    async save(tag: BlueprintTag): Promise<void> {
      const body = (['name', 'color'] as const).map((key) => ({ type: 'set.field', key, value: tag[key] }))
      await cluster.request('PUT', tagPath(tag), { body })
      if (isOn(tag)) await change(tag)
    },

    async remove(tag: BlueprintTag): Promise<void> {
      const term = { 'tags._meta.guid': { value: guidOf(tag) } }
      const count = Number(
        await cluster.request('POST', 'blueprints/search', { body: { bool: { must: [{ term }] }, count: true } }),
      )
      // Without a number nobody knows whether the tag is in use, so it stays.
      if (count !== 0)
        throw new Refused(`Cannot delete "${tag.name ?? 'N/A'}", ${count || 'some'} blueprint(s) are using this tag.`)
      await deleting(() => cluster.request('DELETE', tagPath(tag)))
    },
  }
}
