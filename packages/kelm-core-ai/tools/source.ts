/*
 * Turns a blueprint into a text file and an edited file back into a draft. A pull writes the text
 * and a lock beside it, and the lock names the blueprint and holds what the cluster needs to
 * compare the text later. A push reads both, tries the text without staging, checks whose drafts
 * it would touch and whether blocks stand astray, and only then stages it. After that it looks
 * after callers of the blueprint's functions and writes the file anew, where a failure becomes a
 * warning because the draft already stands.
 */
import { isAbsolute } from 'node:path'
import { messageOf } from '#libs/values'
import { flag, guid, needed, text } from '../arguments'
import { placedRows, STRAY, strays } from '../canvas'
import { fieldsOf, guidOf, present, readBlueprint, readCallers, type Fields, type Row } from '../cluster/blocks'
import { readPlainFile, replaceFile } from '../files'
import { Refusal } from '../refusals'
import { claim, inDoubt, settle, stage, type Copy } from '../staging'
import {
  filePath,
  hideSecrets,
  macrosIn,
  partOf,
  placesIn,
  readLock,
  restoreSecrets,
  type Exported,
  type LockFile,
} from '../source-file'
import { defineTool } from '../tool'
import type { Cluster, Workshop } from '../workshop'

const MACROS = 'A file of shared texts, each line like $sender = "mail@example.com"; the source then says $sender.'

/**
 * Without a path the macros are those of an empty text. A path that cannot be read is refused, so
 * that a mistyped name does not go unnoticed.
 */
async function macrosOf(path: string | undefined) {
  const content = path === undefined ? '' : await readPlainFile(path)
  if (content === null) throw new Refusal('There is no such macros file.')
  return macrosIn(content)
}

interface Pull {
  path: string
  blueprint: string
  starter?: string
  view: string
  macros?: string
}

/** Writes the text as it is on the cluster now, and beside it what the cluster needs to take it back. */
async function pull({ cluster }: Workshop, { path, blueprint, starter, view, macros }: Pull, rows: readonly Row[]) {
  const all = await cluster.read<Exported>('GET', `blueprints/${blueprint}/source`, { query: { view, positions: 1 } })
  // What is left beside the text and its warnings goes into the lock. With a starter, `partOf`
  // narrows the export before that, so text and lock cover the same blocks.
  const { source, warnings = [], ...given } = starter ? partOf(all, rows, starter) : all
  const lock: LockFile = { blueprint, ...(starter && { starter }), ...given }
  // The lock first: an old text beside a new lock is refused as stale, the other way round it could be taken.
  await replaceFile(`${path}.lock`, JSON.stringify(lock))
  // Secrets are hidden before the macros shorten the text. A push undoes this in reverse, first
  // writing out the macros and then restoring the secrets, so a change of order here needs the
  // same change there.
  await replaceFile(path, (await macrosOf(macros)).shortened(hideSecrets(source)))
  return { path, nodes: Object.keys(given.lock).length, warnings }
}

/**
 * The answer to a trial and to a real staging alike. `staged` and `update_hashes` may be missing,
 * and the push then takes 0 and an empty record.
 */
interface Answer {
  errors: { pos: { line: number; col: number }; msg: string }[]
  warnings: string[]
  diff: {
    create: { name: string; type: string }[]
    update: { guid: string; layout_only: boolean }[]
    remove: { guid: string }[]
  }
  staged?: number
  update_hashes?: Record<string, string>
}

export const sourceTools = [
  defineTool({
    name: 'bp_pull',
    description:
      'Writes a blueprint as a text file that you can edit: one line for each block, wire and constant. `bp_push` stages your edit. The best way to change a flow.',
    acts: 'file',
    args: {
      blueprintGuid: needed(guid('The blueprint.')),
      starter: guid('Only the blocks that hang together with this one, for large blueprints.'),
      dir: text('The folder for the file.'),
      staging: flag('False: as published, without unsaved work. Otherwise with it.'),
      macros: text(MACROS),
    },
    async run({ blueprintGuid, starter, dir, staging, macros }, workshop) {
      if (!dir || !isAbsolute(dir))
        throw new Refusal('Say in which folder the file should lie: pass its whole path as `dir`.')
      const { record, rows } = await readBlueprint(workshop.cluster, blueprintGuid)
      if (starter && !rows.some((row) => guidOf(row) === starter)) {
        throw new Refusal('The starter is no block of this blueprint. `get_flow` names its blocks.')
      }
      const path = filePath(dir, { guid: blueprintGuid, title: String(record.title) })
      // Only an explicit false leaves out unsaved work; an argument that is not given means the
      // staged view.
      const view = staging === false ? 'saved' : 'staged'
      return pull(workshop, { path, blueprint: blueprintGuid, starter, view, macros }, rows)
    },
  }),
  defineTool({
    name: 'bp_push',
    description:
      'Stages an edited source file as a draft, which appears on the canvas at once. Nothing that runs changes until it is published. Afterwards the file is as after a new pull.',
    acts: 'draft',
    args: {
      path: needed(text('The file that `bp_pull` wrote.')),
      blueprintGuid: guid('Refuses the file of any other blueprint.'),
      macros: text(MACROS),
      cascade: flag('Brings the blocks that call functions of this blueprint in step with them, also elsewhere.'),
      accept_strays: flag('Takes blocks that stand far from all others.'),
      layout: flag('False: new blocks without a place get none.'),
      replace_draft: flag("Builds on the operator's own unsaved work; it comes back when the draft is discarded."),
    },
    async run({ path, blueprintGuid, macros, cascade, accept_strays, layout, replace_draft }, workshop) {
      const { cluster, memory } = workshop
      // A relative path is not tried at all and gets the same refusal as a missing file.
      const content = isAbsolute(path) ? await readPlainFile(path) : null
      if (content === null) throw new Refusal('There is no such file. Pass the whole path that `bp_pull` answered.')
      // `blueprint` and `starter` are for use here; the rest of the lock goes to the cluster with
      // the text.
      const { blueprint, starter, ...lock } = await readLock(path)
      if (blueprintGuid && blueprintGuid !== blueprint) throw new Refusal('This file belongs to another blueprint.')

      const { rows } = await readBlueprint(cluster, blueprint)
      const view = lock.source_view
      const update_hashes = memory.sincePublished(lock.update_hashes)
      const source = restoreSecrets((await macrosOf(macros)).written(content), lock, rows)
      const body = { source, ...lock, update_hashes }
      // Every request carries the same text and lock, and only the query tells a trial from a
      // staging. `query` comes last, so it can replace the view of the lock, and `by` lets the
      // check after a failed write bring its own cluster.
      const send = (query: object, act: 'read' | 'write', by = cluster) =>
        by[act]<Answer>('POST', `blueprints/${blueprint}/source`, {
          query: { view, ...query },
          body,
          expects: 'diff',
        })

      // The trial comes first because its diff says which blocks the push would touch. Both checks
      // before the write depend on that.
      const { errors, warnings, diff } = await send({ dry_run: 1 }, 'read')
      if (errors.length > 0) {
        const places = errors.map(({ pos, msg }) => ({ line: pos.line, col: pos.col, msg }))
        const why = `The source has ${errors.length} ${errors.length === 1 ? 'error' : 'errors'}, so nothing was staged.`
        throw new Refusal(why, { staged: 0, errors: places, warnings })
      }
      // Created blocks are left out, since they have no row yet on which a draft of somebody could
      // lie.
      const touched = new Set([...diff.update, ...diff.remove].map(({ guid: block }) => block))
      await claim(workshop, blueprint, {
        touched: rows.filter((row) => touched.has(guidOf(row))),
        argument: workshop.isConversation ? null : 'replace_draft',
        mayReplace: replace_draft,
      })
      // Has to stand before the staging, as it refuses by throwing and promises that nothing was
      // staged.
      if (!accept_strays) refuseStrays(body.source, lock, diff, rows)

      const { staged = 0, update_hashes: written = {} } = await send({ stage: 1, agent: 1 }, 'write').catch(
        inDoubt(workshop, [...touched], async (drafts, by) => {
          // When it is unclear whether the write arrived, the same text is tried against the
          // staged view. A block that this still wants to update has not taken the text. If the
          // push was to update A and remove B, and A is still listed while the draft of B is a
          // removal, only B counts as staged by this push.
          const left = await send({ dry_run: 1, view: 'staged' }, 'read', by)
          if (left.errors.length > 0) return []
          const isIn = (list: { guid: string }[], row: Row) => list.some((one) => one.guid === guidOf(row))
          // The kind of draft has to fit as well: a removal counts only for a block that the push
          // removes, and any other draft only for one that it keeps.
          return drafts.filter(
            (row) => !isIn(left.diff.update, row) && isIn(diff.remove, row) === (row.unsaved!.is_removed === true),
          )
        }),
      )
      await memory.addStaged(blueprint, written)
      const known = new Set(rows.map(guidOf))
      // The cluster gives new blocks their guids, so they are found as those in the answer that
      // the rows read before the push did not have.
      const created = Object.keys(written).filter((block) => !known.has(block))
      await settle(workshop, blueprint, layout === false ? [] : created)
      // With 12 blocks present and 12 removals the draft empties the blueprint. An empty blueprint
      // has no removals and gets no warning.
      const isEmptied = diff.remove.length > 0 && diff.remove.length === present(rows).length
      if (isEmptied) warnings.push('The text has none of the blocks that were there: this draft removes all of them.')
      // Comes after the staging, because it reads the blueprint anew to compare the callers with
      // its functions.
      const notes = [...warnings, ...(await callersInStep(workshop, blueprint, cascade === true))]
      // The last step, so that callers just staged in this same blueprint are in the new file and
      // its lock too. It gets the content as read from the disk, not the text with macros and
      // secrets filled in, since it is compared with the file again.
      if (staged > 0) notes.push(...(await pullAgain(workshop, { path, blueprint, starter, view, macros }, content)))
      return { staged, diff, warnings: notes, errors: [] }
    },
  }),
]

/**
 * Refuses when a block that the push creates or updates stands far from all others. Blocks that it
 * does not change are only neighbours here and cannot cause a refusal themselves.
 */
function refuseStrays(
  source: string,
  { lock }: Pick<LockFile, 'lock'>,
  { create, update }: Answer['diff'],
  rows: Row[],
) {
  const nameOf = new Map(Object.entries(lock).map(([name, [block]]) => [block, name]))
  // The diff names created blocks by name and updated ones by guid, while places in the text go by
  // name. Hence the guids are translated through the lock.
  const changed = new Set([...create.map(({ name }) => name), ...update.map(({ guid: block }) => nameOf.get(block))])
  const places = placesIn(source)
  const told = new Set(places.map(({ name }) => name))
  // A file pulled with a starter leaves out the other blocks. They are added from the cluster, or
  // a block placed next to one of them would seem to stand alone. For blocks in the text, the
  // place given there counts, not the old one on the cluster.
  const others = placedRows(rows, (block) => nameOf.get(block) ?? block).filter(({ name }) => !told.has(name))
  const lost = strays(
    places.filter(({ name }) => changed.has(name)),
    [...places, ...others],
  )
  if (lost.length > 0) throw new Refusal(STRAY, { staged: 0, strays: lost.map(({ name }) => name) })
}

/** Writes the file anew after a push. The draft stands by then, so a failure is only a warning. */
async function pullAgain(workshop: Workshop, order: Pull, pushed: string): Promise<string[]> {
  const again = 'Pull the blueprint again before you edit further.'
  try {
    // Edits made while the push was under way would be lost by writing over them. A file that was
    // deleted meanwhile differs as well and is not made again.
    if ((await readPlainFile(order.path)) !== pushed)
      return [`The file was changed meanwhile and left as it is. ${again}`]
    await pull(workshop, order, (await readBlueprint(workshop.cluster, order.blueprint)).rows)
    return []
  } catch {
    return [`The draft is staged, but the file could not be written anew. ${again}`]
  }
}

type Called = { _meta?: { guid?: string }; [more: string]: unknown }

/** The blocks that call functions of this blueprint by an old name or with old pins, each with the new ones. */
async function lateCallers(cluster: Cluster, blueprint: string): Promise<{ place: string; copy: Copy }[]> {
  const { rows } = await readBlueprint(cluster, blueprint)
  // A block counts as a function when its `custom_out_pins` is a list. Without such blocks the
  // search for callers is spared.
  const functions = new Map(
    rows
      .map((row) => [guidOf(row), fieldsOf(row)] as const)
      .filter(([, block]) => Array.isArray(block.custom_out_pins)),
  )
  if (functions.size === 0) return []
  return (await readCallers(cluster, [...functions.keys()])).flatMap((row) => {
    const block = fieldsOf(row)
    const called = block.function as Called | undefined
    const trigger = functions.get(called?._meta?.guid ?? '')
    if (!trigger || !called || block.is_removed || row.type !== 'function_custom_execute') return []
    // Only the event and the pins are taken from the function. Whatever else the caller holds
    // about it is kept by the spread.
    const fresh: Fields = {
      function: { ...called, event: trigger.event, function_return_pins: trigger.function_return_pins ?? [] },
      custom_pins: trigger.custom_out_pins,
    }
    // Compared as JSON text, where the order of keys counts. The spread leaves existing keys in
    // their place, so a caller that is already in step gives the same text and is not staged
    // again.
    const isSame = (key: string) => JSON.stringify(fresh[key]) === JSON.stringify(block[key])
    if (isSame('function') && isSame('custom_pins')) return []
    // The caller may lie in another blueprint, so its own place goes along and decides where the
    // copy is staged.
    return [{ place: row.blueprint_guid, copy: { ...fresh, _meta: row._meta } }]
  })
}

/** Brings the callers of the blueprint's functions in step with them. Answers what was done, and what is left to do. */
async function callersInStep(workshop: Workshop, blueprint: string, mayChange: boolean): Promise<string[]> {
  try {
    const late = await lateCallers(workshop.cluster, blueprint)
    if (late.length === 0) return []
    if (!mayChange) {
      // Each blueprint is named once: five callers in two blueprints give two guids.
      const places = [...new Set(late.map(({ place }) => place))].join(', ')
      const next = workshop.isConversation
        ? `Change them, too, in these blueprints: ${places}.`
        : 'Push with `cascade` true to change them, too.'
      return [`${late.length} blocks call functions of this blueprint with their old pins. ${next}`]
    }
    const notes: string[] = []
    // Each blueprint is staged by itself. A failure in one becomes a note, and the others still
    // get their turn.
    for (const place of new Set(late.map((one) => one.place))) {
      const copies = late.filter((one) => one.place === place).map(({ copy }) => copy)
      try {
        await stage(workshop, place, copies)
        if (place !== blueprint) notes.push(`Staged ${copies.length} callers in the blueprint ${place}, too.`)
      } catch (error) {
        notes.push(`Callers in the blueprint ${place} stay as they are: ${messageOf(error)}`)
      }
    }
    // The draft that is meant from here on is the one that was pushed.
    await workshop.memory.addStaged(blueprint, await workshop.memory.staged(blueprint))
    return notes
  } catch {
    // The pushed draft already stands when this runs, so a failed search for callers must not make
    // the push itself fail.
    return []
  }
}
