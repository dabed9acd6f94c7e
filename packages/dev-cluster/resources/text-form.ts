import { createBlocks } from '../blueprints/blocks'
import { canvasOf, withFields, type Shown } from '../blueprints/canvas'
import { signatureOf } from '../blueprints/drafts'
import type { Block, BlockType, Blueprint, Draft } from '../blueprints/records'
import { ApiError } from '../errors'
import { requirePermission } from '../rights'
import { recordIn, type Call, type Resource } from '../routes'
import { pinsOf } from '../seed/blueprints/pins'
import type { Stored } from '../store'
import { compile, type Check, type Compiled } from '../text-form/compile'
import { exportText, type Lock } from '../text-form/export'

/** Gives blueprints as text, and takes the text back as drafts. */
export const textForm: Resource = (cluster) => {
  const { store } = cluster
  const blueprints = store.collection<Blueprint>('blueprints')
  const records = store.collection<Block>('blueprintactions')
  const types = store.collection<BlockType>('blueprintactiontypes')
  const actions = createBlocks(cluster)

  const shown = ({ user, params, query }: Call): Shown[] => {
    const canvas = canvasOf(records.all(), params.guid!, user.username)
    if (query.view === 'staged') return canvas
    return canvas.flatMap(({ record, ...one }) => {
      const { _meta, unsaved, ...block } = record
      return unsaved?.is_created ? [] : [{ ...one, record, block }]
    })
  }
  const defaultsOf = ({ active }: Blueprint): Draft => ({ active })

  const check: Check = (copies) => {
    const { results, graph_errors } = actions.check(copies)
    const found = actions.validate(copies)
    const own = found.results.flatMap(({ errors }, i) =>
      errors.slice(results[i]!.errors.length).map((error) => ({ ...error, guid: copies[i]!._meta!.guid! })),
    )
    const wiring = found.graph_warnings.map(({ guid, reason }) => ({ guid, code: reason }))
    return { results, graph_errors, findings: [...own, ...wiring] }
  }

  function compiled(call: Call, blueprint: Blueprint): Compiled {
    const { source, lock } = recordIn(call)
    if (typeof source !== 'string') throw new ApiError('INVALID_BODY', { fields: ['source'] })
    const byName = new Map(types.all().map((type) => [type.type, type]))
    return compile(source, {
      lock: lockIn(lock),
      blocks: shown(call),
      defaults: defaultsOf(blueprint),
      typeOfPin(block, id) {
        const type = byName.get(block.type!)
        return type && pinsOf(type, block, 'out').find((pin) => pin.id === id)?.type
      },
      check,
    })
  }

  /** Refuses when the text would change what somebody else changes, or what is no longer as it was exported. */
  function guard({ update, remove, gone }: Compiled, call: Call): void {
    const touched = [...update, ...remove].map(({ guid }) => guid)
    const foreign = shown(call).filter(({ guid, isForeign }) => isForeign && touched.includes(guid))
    const hashes = recordIn(call).update_hashes as Record<string, string> | null | undefined
    const stale = hashes ? touched.filter((guid) => hashes[guid] !== records.get(guid)._meta.update_hash) : []
    const refusals: [string, string[]][] = [
      ['BLOCKS_CHANGED', gone],
      ['FOREIGN_OVERLAY', foreign.map(({ guid }) => guid)],
      ['SOURCE_STALE', stale],
    ]
    for (const [code, guids] of refusals) if (guids.length > 0) throw new ApiError(code, { guids }, 409)
  }

  function stage({ create, update, remove }: Compiled, blueprint: Stored<Blueprint>, call: Call) {
    const signature = signatureOf(call.user, call.query)
    const guids = new Map<string, string>()
    for (const { guid, block } of create) {
      const bare = { ...block, in_pins: [], out_pins: [], blueprint_guid: blueprint._meta.guid }
      guids.set(guid, actions.create(bare, call)._meta.guid)
    }
    const wired = (pins: Draft['in_pins'] = []) =>
      pins.map((pin) => {
        const action_guid = guids.get(pin.action_guid ?? '')
        return action_guid ? { ...pin, action_guid } : pin
      })
    const copies = [...create, ...update].map(({ guid, block }) => {
      const pins = { in_pins: wired(block.in_pins), out_pins: wired(block.out_pins) }
      return withFields({ guid: guids.get(guid) ?? guid, block }, pins, signature)
    })
    const gone = { is_removed: true, in_pins: [], out_pins: [] }
    const removals = remove.map((one) => withFields(one, gone, signature))
    const { updated: staged, failed, warnings: _, ...told } = actions.write([...copies, ...removals], call)
    return { staged, failed: Object.keys(failed), ...told, rolled_back: false, rollback_failed: [] }
  }

  return {
    'GET blueprints/:guid/source': (call) => {
      const blueprint = blueprints.get(call.params.guid!)
      const blocks = shown(call)
      const positions = call.query.positions !== '0'
      const { title } = blueprint
      const { source, lock } = exportText(blocks, { title, defaults: defaultsOf(blueprint), positions })
      const json_chars = JSON.stringify(blocks.map(({ block }) => block)).length
      return {
        source,
        lock,
        source_view: call.query.view === 'staged' ? 'staged' : 'saved',
        update_hashes: Object.fromEntries(blocks.map(({ guid, record }) => [guid, record._meta.update_hash])),
        stats: { nodes: blocks.length, json_chars, source_chars: source.length },
        warnings: [],
      }
    },
    'POST blueprints/:guid/source': (call) => {
      const blueprint = blueprints.get(call.params.guid!)
      const result = compiled(call, blueprint)
      const { errors, warnings, create, update, remove } = result
      const diff = {
        create: create.map(({ guid: name, block: { type } }) => ({ name, type })),
        update: update.map(({ guid, layout_only }) => ({ guid, layout_only })),
        remove: remove.map(({ guid }) => ({ guid })),
        outside: [],
      }
      if (call.query.stage !== '1') return { errors, warnings, diff }
      requirePermission(call.user, 'setting_edit_blueprints')
      if (errors.length > 0) return { errors, warnings, diff, staged: 0 }
      guard(result, call)
      return { errors, warnings, diff, ...stage(result, blueprint, call) }
    },
  }
}

/** The lock went through a page: whatever is no lock entry counts as missing. */
function lockIn(sent: unknown): Lock {
  const isEntry = (entry: unknown) => Array.isArray(entry) && entry.every((part) => typeof part === 'string')
  return Object.fromEntries(Object.entries((sent ?? {}) as Lock).filter(([, entry]) => isEntry(entry)))
}
