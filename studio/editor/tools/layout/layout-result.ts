import { listOf } from '#components/format/row'
import { isObject } from '#libs/values'
import { readBlock } from '../../model/read-block'
import type { ActionRecord, Position } from '../../model/records'
import { distinctGuids } from './layout-request'
import { isRemoved, type LayoutMove, type LayoutPlace, type LayoutResult } from './records'

const entriesOf = (value: unknown): [string, unknown][] => (isObject(value) ? Object.entries(value) : [])
const guidsOf = (records: unknown): string[] =>
  distinctGuids(listOf(records).map((record) => (isObject(record) ? record.guid : undefined)))

function positionOf(value: unknown): Position | null {
  const [top, left] = listOf(value).map((number) => Math.round(Number(number)))
  return Number.isFinite(top) && Number.isFinite(left) ? [top!, left!] : null
}

const sizeOf = (value: unknown, otherwise = 0): number =>
  Number.isFinite(value) ? Math.round(value as number) : otherwise

/**
 * Reads the cluster's answer. `records` are the blocks as they were when it was asked: the new places may reach the
 * canvas before the answer does.
 */
export function readLayoutResult(reply: unknown, records: ReadonlyMap<string, ActionRecord>): LayoutResult {
  const answer = isObject(reply) ? reply : {}
  const conflicts = guidsOf(answer.conflicts)
  const foreign = distinctGuids(answer.skipped_foreign)
  const failed = guidsOf(answer.failed)
  const stays = new Set([...conflicts, ...foreign, ...failed])

  function moveOf(guid: string, place: Record<string, unknown>, isFrame: boolean): LayoutMove[] {
    const block = records.get(guid)
    const position = positionOf(place.position)
    if (!block || isRemoved(block) || !position || stays.has(guid)) return []
    const { width, height } = block
    const before: LayoutPlace = { position: block.position ?? [0, 0], ...(isFrame && { width, height }) }
    const size = isFrame && { width: sizeOf(place.width, width), height: sizeOf(place.height, height) }
    const after: LayoutPlace = { position, ...size }
    return String(Object.values(before)) === String(Object.values(after)) ? [] : [{ guid, before, after }]
  }

  const frames = entriesOf(answer.frames)
  const isFrame = new Set(frames.map(([guid]) => guid))
  return {
    moves: [
      ...entriesOf(answer.positions).flatMap(([guid, position]) =>
        isFrame.has(guid) ? [] : moveOf(guid, { position }, false),
      ),
      ...frames.flatMap(([guid, place]) => (isObject(place) ? moveOf(guid, place, true) : [])),
    ],
    leftInPlace: { conflicts, foreign, failed },
    unwired: distinctGuids(answer.unwired),
    newFrames: listOf(answer.new_frames),
    drift: listOf(answer.pin_model_drift),
    warnings: listOf(answer.warnings),
  }
}

/** Whether the cluster failed to add a frame. In a preview no frame is added yet. */
export const isUnstaged = (frame: unknown): boolean => isObject(frame) && frame.staged === false

/** A frame that the cluster has added; null if there is none to show. */
export function frameFromLayout(entry: unknown, blueprint_guid: string): ActionRecord | null {
  if (!isObject(entry) || isUnstaged(entry)) return null
  const stored = readBlock(entry.document)
  if (stored?._meta.guid) return stored
  const { guid, name, color } = entry
  if (typeof guid !== 'string' || !guid) return null
  const [width, height] = [sizeOf(entry.width), sizeOf(entry.height)]
  const position = positionOf(entry.position) ?? [0, 0]
  const fields = { blueprint_guid, name, color, position, width, height, is_created: true }
  return { ...fields, _meta: { guid }, type: 'group', in_pins: [], out_pins: [] }
}

const BASE64 = /^[A-Za-z0-9+/]+={0,2}$/

/** The address of the picture in a comparison's answer. */
export function layoutCompareImageUrl(render: unknown): string | null {
  if (!isObject(render) || typeof render.data !== 'string' || !BASE64.test(render.data)) return null
  const isPicture = render.type === 'image/png' || render.type === 'image/svg+xml'
  return isPicture ? `data:${render.type};base64,${render.data}` : null
}
