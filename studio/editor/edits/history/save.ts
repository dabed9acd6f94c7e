import { counted } from '#components/format/texts'
import { isNoAnswer, NoAnswerError } from '#core/cluster/cluster-rest'
import { within } from '#core/cluster/cluster-socket'
import { isObject } from '#libs/values'
import { shallowRef } from 'vue'
import type { Drafts } from '../drafts/drafts'
import { faultlessGuids, refusedGuids, type ValidationState } from '../drafts/validation-state'
import type { Foundation } from '../../ground/foundation'
import { refusalCode } from '../../ground/refusal-code'
import type { ActionRecord } from '../../model/records'
import type { ChangedActions } from './changed-actions'
import type { Connection } from './connection'
import type { Journal } from '../journal/journal'
import { halfSavedText } from './half-saved'
import { othersWork } from './reset'
import { saveRefusalText } from './refusal-text'
import { revisionRecord } from './revision-record'
import { followSaved } from './saved-along'

export type SaveOptions = Pick<
  Foundation,
  'blocks' | 'canSave' | 'cluster' | 'hub' | 'isReadOnly' | 'notify' | 'people' | 'state'
> & {
  journal: Pick<Journal, 'savePoint'>
  drafts: Pick<
    Drafts,
    | 'drain'
    | 'hasSessionEnded'
    | 'isOnItsWay'
    | 'isPending'
    | 'othersIn'
    | 'othersInSaved'
    | 'updateBlueprint'
    | 'validation'
    | 'writeOf'
  >
  changes: ChangedActions
  connection: Connection
}

const ANSWER_MS = 10_000
/** Seconds for which a notice is shown. */
const SHOWN_S = 4
const TRIES = 3
const IN_THE_PAST = 'The timeline shows earlier saves. Close it to save your changes.'
const READ_ONLY = 'This view only shows the blueprint. There is nothing to save here.'
const SIGNED_OUT = 'you are signed out. Your changes are still here: sign in again, then save.'
const NO_RIGHT = 'You need Kelm Production Developer permissions to save blueprints.'

/** Saves the operator's drafts. */
export function createSave(options: SaveOptions) {
  const { blocks, canSave, cluster, hub, isReadOnly, notify, people, state, journal, drafts, connection } = options
  const { changedActions, selfChangedActions, takenBackActions } = options.changes
  const savingActions = shallowRef(false)
  /** Whether a save had to wait for the connection and isn't done yet, or has failed since. */
  let isHeldUp = false

  const info = (text: string) => notify({ text, tone: 'yellow', seconds: SHOWN_S })

  /** Saves all of the operator's changes, or only those of the wanted blocks. */
  async function saveOnly(wanted?: readonly string[]): Promise<void> {
    if (savingActions.value || !state.blueprint) return
    if (isReadOnly.value) return info(state.timelineMode ? IN_THE_PAST : READ_ONLY)
    if (!canSave()) return notify({ title: 'Insufficient permissions', text: NO_RIGHT, tone: 'red', seconds: SHOWN_S })
    savingActions.value = true
    try {
      await saveChanges(`blueprintactions/unsaved/${encodeURIComponent(state.blueprint._meta.guid)}`, wanted)
      isHeldUp = false
    } catch (error) {
      const reason = drafts.hasSessionEnded() ? SIGNED_OUT : saveRefusalText(error)
      const text = `Could not save changes: ${reason}`
      notify({ title: 'Error', text, tone: 'red', seconds: SHOWN_S })
    } finally {
      savingActions.value = false
    }
  }

  /** Sends all edits, also those that had to take in what a colleague did while they were on their way. */
  async function drain(): Promise<boolean> {
    for (let triesLeft = TRIES; triesLeft--;) {
      if (!(await drafts.drain())) return false
      if (![...selfChangedActions].some(drafts.isOnItsWay)) break
    }
    return true
  }

  /** Sends a save, and without an answer sends it again with newer changes. Saving twice does no harm. */
  async function saveChanges(path: string, wanted?: readonly string[]): Promise<void> {
    const changed = () => [...selfChangedActions].filter((guid) => !wanted || wanted.includes(guid))
    const recordsOf = (list: Iterable<string>) => [...list].flatMap((guid) => blocks.records.get(guid) ?? [])
    const pressed = changed()
    const { isTakenBack, notStoredOf } = followSaved(pressed, options)
    let guids: readonly string[] = []
    for (let triesLeft = TRIES; triesLeft;) {
      isHeldUp ||= connection.isOffline()
      if (!(await connection.open())) return sayLeft()
      const isRetry = guids.length > 0
      try {
        // Without a connection the save would wait for the next one, and mark blocks as saved that others changed since.
        if (!(await drain()) || connection.isOffline()) throw new NoAnswerError()
        guids = [...new Set([...guids, ...changed()])].filter((guid) => !isTheirs(guid))
        if (!guids.length) {
          if (pressed.length && !(await notStoredOf(pressed)).length) return saySaved()
          return void (wanted || sayNothingToSave())
        }
        const takenOver = pressed.filter(isTheirs)
        const own = recordsOf(changed())
        const takenBack = recordsOf(wanted ? [] : takenBackActions)
        // Edits that the cluster lacks or refuses aren't part of this save.
        const sent = [...own, ...takenBack].filter(({ _meta }) => !drafts.isPending(_meta.guid))
        const operations = journal.savePoint.operationsOn(own).map((operation) => {
          const others = [...drafts.othersIn([operation.actionGuid]).keys()].map(people.nameOf)
          return others.length ? { ...operation, others } : operation
        })
        const revisions = operations.length ? [revisionRecord(operations)] : []
        const all = new Set([...guids, ...sent.map(({ _meta }) => _meta.guid)])
        const writeThen = new Map([...all].map((guid) => [guid, drafts.writeOf(guid)]))
        hub.emit('bp:save:started')
        const request = cluster.request('POST', path, { body: { guids: [...all], commit_message: '', revisions } })
        const answer = await within(ANSWER_MS, request)
        const isEditedSince = (guid: string) => drafts.isPending(guid) || drafts.writeOf(guid) !== writeThen.get(guid)
        const isOver = isTakenBack() && !pressed.some(isEditedSince)
        const failed = settle(sent, answer)
        // The operator hears of that, and not of a success.
        if (isOver) return
        failed.forEach((guid) => all.delete(guid))
        const others = othersWork(all, { othersIn: drafts.othersInSaved }, people)
        const notStored = await notStoredOf([...takenOver, ...failed])
        const halfSaved = halfSavedText(own, [...changedActions].filter(isTheirs), options)
        return sayResult(notStored, notStored.filter(isEditedSince), [others, halfSaved].filter(Boolean).join(' '))
      } catch (error) {
        // If the blueprint is locked at a second try, the lock belongs to the first one.
        const isOwnLock = isRetry && refusalCode(error) === 'DRAFT_LOCKED'
        if (!isNoAnswer(error) && !isOwnLock) throw error
        if (isOwnLock) await new Promise((resolve) => setTimeout(resolve, ANSWER_MS))
        if (!connection.isOffline()) triesLeft--
      }
    }
    throw new NoAnswerError()
  }

  const isTheirs = (guid: string) => changedActions.has(guid) && !selfChangedActions.has(guid)

  function sayNothingToSave(): void {
    const { size } = changedActions
    if (size) info(`Nothing of yours to save: the ${size} pending ${whoseText(size)}`)
  }

  function sayLeft(): void {
    const text = `You left “${state.blueprint?.title}” before it could be saved. Your changes there are still unsaved.`
    notify({ text, tone: 'yellow' })
  }

  function saySaved(others = ''): void {
    if (others) notify({ text: `Successfully saved. ${others}`, tone: 'green' })
    else notify({ text: 'Successfully saved', tone: 'green', seconds: SHOWN_S })
  }

  /** Takes the answer to a save, and answers which blocks the cluster didn't store with it. */
  function settle(sent: readonly ActionRecord[], answer: unknown): readonly string[] {
    const { change_doc, failed } = isObject(answer) ? answer : {}
    const notStored = isObject(failed) ? failed : {}
    markSaved(sent.filter(({ _meta }) => !Object.hasOwn(notStored, _meta.guid)))
    if (isObject(change_doc)) hub.emit('bp:save:completed', change_doc)
    void drafts.updateBlueprint()
    return Object.keys(notStored)
  }

  function sayResult(notStored: readonly string[], edited: readonly string[], others: string): void {
    const theirs = notStored.filter(isTheirs).length
    const own = [notStored, edited].map((guids) => guids.filter((guid) => !isTheirs(guid)).length)
    const problem = notSavedText(drafts.validation, own[0]!, own[1])
    if (problem) info(problem)
    else if (theirs) info(`Saved. ${theirs} pending ${whoseText(theirs)} ${others}`.trim())
    else saySaved(others)
  }

  /** Marks blocks as saved. Edits made since the save was sent stay unsaved. */
  function markSaved(sent: readonly ActionRecord[]): void {
    const settled: ActionRecord[] = []
    const removed: string[] = []
    for (const block of sent) {
      const { guid } = block._meta
      const current = blocks.records.get(guid)
      // The cluster's broadcast of the save came first, and the block is settled.
      if (!current?.modified_user) continue
      const { modified_user: _user, is_created: _created, is_removed, ...saved } = block
      if (current !== block && is_removed) journal.savePoint.forget(guid)
      else if (current !== block) journal.savePoint.put(saved)
      else if (is_removed) removed.push(guid)
      else settled.push(saved)
    }
    blocks.put(settled)
    blocks.remove(removed)
  }

  return {
    save: () => saveOnly(),
    saveOnly,
    savingActions,
    isHeldUp: () => isHeldUp && selfChangedActions.size > 0,
  }
}

const whoseText = (size: number): string =>
  size === 1
    ? 'change belongs to another user, who has to save it.'
    : 'changes belong to another user, who has to save them.'

/** `edited`: so many of those that aren't stored were edited again while the save was under way. */
export function notSavedText(validation: ValidationState, unstored: number, edited = 0): string {
  const [refused, failed] = [refusedGuids(validation).length, faultlessGuids(validation).length]
  const why = validation.isForbidden ? 'your account may not change blueprints any more' : 'Kelm has an error'
  const texts = [
    refused === 1 && '1 block was not saved because Kelm refused it. It is marked on the canvas.',
    refused > 1 && `${refused} blocks were not saved because Kelm refused them. They are marked on the canvas.`,
    failed === 1 && `1 block was not saved because ${why}. Your change is still here: save again later.`,
    failed > 1 && `${failed} blocks were not saved because ${why}. They are still here: save again later.`,
  ].filter(Boolean)
  if (texts.length) return ['Saved.', ...texts].join(' ')
  if (unstored > edited) return `Saved, except ${counted(unstored, 'block')} Kelm could not store.`
  return edited ? `Saved, except ${counted(edited, 'block')} changed meanwhile.` : ''
}
