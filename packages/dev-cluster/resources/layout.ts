import { createBlocks } from '../blueprints/blocks'
import { canvasOf, withFields, type Shown } from '../blueprints/canvas'
import { signatureOf } from '../blueprints/drafts'
import type { Block, BlockType, Blueprint } from '../blueprints/records'
import { ApiError } from '../errors'
import { withFirstPlaces } from '../layout/first-places'
import { layOut, type Box, type Mode } from '../layout/layout'
import { itemOf, unknownPins, wiresOf, type Drawn, type Measure } from '../layout/measures'
import { comparison } from '../layout/picture'
import { requirePermission } from '../rights'
import { recordIn, type Call, type Resource } from '../routes'
import { templateFilesOf, templatesOf } from './templates'

interface Order {
  mode?: Mode
  scope?: ReadonlySet<string>
  sizes?: Record<string, Measure>
  dry_run?: boolean
  render?: 'compare'
  render_width?: number
  unpositioned?: boolean
}

const FRAME_NAME = 'Wired to nothing'

/** Puts the blocks of a blueprint in order and stages the new places as drafts of who asked. */
export const layout: Resource = (cluster) => {
  const { store } = cluster
  const blueprints = store.collection<Blueprint>('blueprints')
  const records = store.collection<Block>('blueprintactions')
  const types = store.collection<BlockType>('blueprintactiontypes')
  const actions = createBlocks(cluster)

  /** The caller's canvas. An agent may drop only its own drafts, so those of its user count as somebody else's. */
  function shown(blueprint: string, { user, query }: Call, sizes: Order['sizes'] = {}): Placeable[] {
    const byName = new Map(types.all().map((type) => [type.type, type]))
    const isHeld = ({ record: { unsaved } }: Shown) =>
      query.agent === '1' && unsaved !== undefined && unsaved.modified_user !== signatureOf(user, query)
    return canvasOf(records.all(), blueprint, user.username).map((one) => ({
      ...one,
      isForeign: one.isForeign || isHeld(one),
      type: byName.get(one.block.type!),
      measure: sizes[one.guid],
    }))
  }

  /** What is used without a wire, because it is named elsewhere: functions that are called, pages with a script. */
  function usedIn(blueprint: string, blocks: readonly Placeable[]): Set<string> {
    const here = blocks.flatMap(({ guid, block: { in_pins: _in, out_pins: _out, ...settings } }) =>
      guidsIn(settings).filter((named) => named !== guid),
    )
    const elsewhere = records.all().filter(({ blueprint_guid }) => blueprint_guid !== blueprint)
    return new Set([...here, ...guidsIn([elsewhere, templatesOf(store).all(), templateFilesOf(store).all()])])
  }

  function measured(blocks: readonly Placeable[]) {
    const wires = wiresOf(blocks)
    const placeless = new Set(blocks.filter(({ block }) => !block.position).map(({ guid }) => guid))
    return { wires, items: withFirstPlaces(blocks.map(itemOf), wires, placeless) }
  }

  /** The blocks with a new place or size, each with the fields that change. */
  const changesOf = (blocks: readonly Placeable[], boxes: ReadonlyMap<string, Box>) =>
    blocks.flatMap((one): Change[] => {
      const box = boxes.get(one.guid)!
      const fields = one.block.type === 'group' ? frameOf(box) : { position: positionOf(box) }
      const isNew = Object.entries(fields).some(([key, value]) => String(value) !== String(one.block[key]))
      return isNew ? [{ one, fields }] : []
    })

  const stage = (changes: readonly Change[], call: Call) =>
    actions.stage(
      changes.map(({ one, fields }) => withFields(one, fields, signatureOf(call.user, call.query))),
      call,
    )

  function placeUnpositioned(all: readonly Placeable[], call: Call) {
    const placeless = all.filter(({ block }) => !block.position)
    const foreign = placeless.filter(({ isForeign }) => isForeign)
    const blocks = all.filter((one) => !foreign.includes(one))
    const scope = new Set(placeless.map(({ guid }) => guid))
    const { boxes } = layOut({ ...measured(blocks), mode: 'tidy', scope })
    const changes = changesOf(
      blocks.filter(({ guid }) => scope.has(guid)),
      boxes,
    )
    const { updated: staged, failed: _, ...told } = stage(changes, call)
    return { staged, moved: changes.length, skipped_foreign: foreign.map(({ guid }) => guid), ...told }
  }

  return {
    'POST blueprintactions/layout/:guid': (call) => {
      requirePermission(call.user, 'setting_edit_blueprints')
      const { _meta, active } = blueprints.get(call.params.guid!)
      const { mode = 'tidy', scope, sizes, dry_run, render, render_width, unpositioned } = orderIn(call)
      const blocks = shown(_meta.guid, call, sizes)
      if (blocks.length === 0) throw new ApiError('BLUEPRINT_HAS_NO_ACTIONS')
      if (unpositioned) return placeUnpositioned(blocks, call)

      const { items, wires } = measured(blocks)
      const held = new Set(blocks.filter(({ isForeign }) => isForeign).map(({ guid }) => guid))
      const { boxes, unwired, newFrame } = layOut({ items, wires, mode, scope, held, used: usedIn(_meta.guid, blocks) })
      const changes = changesOf(blocks, boxes)
      const [frames, others] = [true, false].map((isFrame) =>
        changes.filter(({ one }) => (one.block.type === 'group') === isFrame),
      ) as [Change[], Change[]]
      const { failed, update_hashes } = dry_run ? { failed: {}, update_hashes: undefined } : stage(changes, call)
      const frame = newFrame && { type: 'group', name: FRAME_NAME, ...frameOf(newFrame) }
      const header = { blueprint_guid: _meta.guid, active, in_pins: [], out_pins: [] }
      const made = frame && !dry_run ? { staged: true, document: actions.create({ ...header, ...frame }, call) } : null
      const { guid: own, update_hash } = made?.document._meta ?? {}

      const strangers = [...(scope ?? [])].filter((guid) => !boxes.has(guid)).length
      const picture = render && comparison({ items, wires, after: boxes, newFrame, width: render_width })
      return {
        positions: Object.fromEntries(others.map(({ one, fields }) => [one.guid, fields.position])),
        frames: Object.fromEntries(frames.map(({ one, fields }) => [one.guid, fields])),
        conflicts: [],
        skipped_foreign: [...held].filter((guid) => !scope || scope.has(guid)),
        failed: Object.entries(failed).map(([guid, error]) => ({ guid, error })),
        unwired,
        new_frames: frame ? [made ?? { staged: false, ...frame }] : [],
        pin_model_drift: blocks.flatMap(unknownPins),
        warnings: strangers > 0 ? [`${strangers} of the named blocks are not in this blueprint`] : [],
        ...(update_hashes && { update_hashes: { ...update_hashes, ...(own && { [own]: update_hash }) } }),
        ...(picture && { render: { type: 'image/svg+xml', data: Buffer.from(picture).toString('base64') } }),
      }
    },
  }
}

type Placeable = Shown & Drawn
type Change = { one: Placeable; fields: { position: [number, number]; width?: number; height?: number } }

const guidsIn = (value: unknown): string[] => JSON.stringify(value).match(/[a-f0-9]{64}[a-z]\d{2}/g) ?? []

const positionOf = ({ top, left }: Box): [number, number] => [top, left]
const frameOf = (box: Box) => ({ position: positionOf(box), width: box.width, height: box.height })

/** The layout that a page asks for, without measures that are no numbers. */
function orderIn(call: Call): Order {
  const { scope, sizes, render_width, mode, ...order } = recordIn(call)
  const isNumber = (value: unknown): value is number =>
    typeof value === 'number' && Number.isFinite(value) && value >= 0 && value <= 20_000
  const numbers = (record: unknown) => Object.entries((record ?? {}) as object).filter(([, value]) => isNumber(value))
  const measured = Object.entries((sizes ?? {}) as Record<string, Measure>).map(([guid, { pins, ...size }]) => [
    guid,
    { ...Object.fromEntries(numbers(size)), pins: Object.fromEntries(numbers(pins)) },
  ])
  if (scope !== undefined && !Array.isArray(scope)) throw new ApiError('INVALID_BODY', { fields: ['scope'] })
  return {
    ...(order as Order),
    mode: mode === 'arrange' ? 'arrange' : 'tidy',
    ...(scope && { scope: new Set(scope.map(String)) }),
    sizes: Object.fromEntries(measured),
    ...(isNumber(render_width) && render_width > 200 && { render_width }),
  }
}
