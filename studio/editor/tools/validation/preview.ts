import { counted } from '#components/format/texts'
import { askToLeave, hasToLeave, isLedAway } from '#core/dialogs/question'
import { LEAVING } from '#libs/leaving'
import { shallowRef } from 'vue'
import type { Drafts } from '../../edits/drafts/drafts'
import { isGone } from '../../edits/drafts/held-blocks'
import { notifyRefusal } from '../../edits/drafts/refusal-notice'
import { heldGroupMembers, refusedGuids } from '../../edits/drafts/validation-state'
import type { History } from '../../edits/history/history'
import type { Foundation } from '../../ground/foundation'
import type { Check } from './check'
import { fixProposals, nameOf, restoreProposal, type FixProposal } from './fix-proposals'
import type { ValidationContext } from '../../model/words'

export type PreviewIntent = 'fix' | 'fix-all' | 'restore' | 'leave'

/** The contents of the dialog that is shown before anything changes. */
export interface PreviewState {
  readonly intent: PreviewIntent
  readonly guids: readonly string[]
  readonly proposals: readonly FixProposal[]
  readonly title: string
}

export type PreviewOptions = Pick<Foundation, 'blocks' | 'notify' | 'types'> & {
  drafts: Pick<
    Drafts,
    | 'areTextsKept'
    | 'drain'
    | 'giveUpRefused'
    | 'hasSessionEnded'
    | 'isLosing'
    | 'isOnItsWay'
    | 'readCoreVersion'
    | 'sendBulkUpdate'
    | 'showCoreVersions'
    | 'updateActions'
    | 'validation'
  >
  history: Pick<History, 'resettingActions'>
  context: ValidationContext
  isAllowed(): boolean
} & Pick<Check, 'scheduleValidationCheck'>

/** How long a page that is left waits for its last edits: longer than a write takes, and not for a connection. */
const LAST_EDITS_MS = 2000
const CHECK_MS = 300

/** Repairs blocks, or puts them back. The changes are shown first, and made only if they are still the same then. */
export function createPreview(options: PreviewOptions) {
  const { blocks, notify, types, drafts, history, context, isAllowed, scheduleValidationCheck } = options
  const { validation } = drafts
  const preview = shallowRef<PreviewState | null>(null)
  /** Ends the question whether the operator leaves the page, if it is open. */
  let leave: ((isLeaving: boolean) => void) | null = null
  let leaveConfirmed = false
  let latest = {}

  /** Loads the types of the repaired blocks, since a repair may give a block another one. */
  const loadTypes = ({ proposals }: PreviewState): Promise<unknown> =>
    types.loadTypesFromCache(proposals.flatMap(({ changes }) => changes.map(({ after }) => after.type))).catch(() => {})

  function show(next: PreviewState | null): void {
    latest = {}
    leave?.(false)
    leave = null
    preview.value = next
  }

  function titleOf(verb: 'Fix' | 'Put back', guids: readonly string[]): string {
    return guids.length === 1 ? `${verb} “${nameOf(guids[0]!, context)}”` : `${verb} ${guids.length} blocks`
  }

  function fixesOf(intent: 'fix' | 'fix-all', guids: readonly string[]): PreviewState | null {
    const findings = guids.flatMap((guid) => validation.marks.get(guid)?.findings ?? [])
    const proposals = fixProposals(findings, context)
    const changed = new Set(proposals.flatMap(({ changes }) => changes.map(({ guid }) => guid)))
    return changed.size ? { intent, guids, proposals, title: titleOf('Fix', [...changed]) } : null
  }

  function previewFix(intent: 'fix' | 'fix-all', guid: string | null): void {
    const next = fixesOf(intent, intent === 'fix' ? [guid ?? ''] : [...validation.marks.keys()])
    if (next) show(next)
  }

  async function previewRestore(guid: string): Promise<void> {
    const asked = (latest = {})
    const guids = heldGroupMembers(validation, guid)
    try {
      const versions = await Promise.all(guids.map((member) => drafts.readCoreVersion(member)))
      if (latest !== asked || !validation.held.has(guid)) return
      const proposals = guids.flatMap((member, index) => {
        const [shown, version] = [blocks.records.get(member), versions[index]]
        return shown && version ? restoreProposal(shown, version, nameOf(member, context)) : []
      })
      if (proposals.length) show({ intent: 'restore', guids, proposals, title: titleOf('Put back', guids) })
    } catch (error) {
      notifyRefusal(notify, error, 'The saved version could not be read')
    }
  }

  /** Puts refused blocks back to what the cluster has, if they are unchanged since the dialog opened. */
  function restore({ guids, proposals }: PreviewState): void {
    const versions = proposals
      .flatMap(({ changes }) => changes)
      .filter(({ guid, before }) => blocks.records.get(guid) === before)
      .filter(({ guid }) => validation.held.has(guid) && !drafts.isOnItsWay(guid))
      .map(({ after }) => after)
    drafts.showCoreVersions(versions)
    scheduleValidationCheck(guids, CHECK_MS)
  }

  /** Whether blocks are missing on the cluster too. A wire to one that is only missing here stays. */
  async function areGone(guids: readonly string[]): Promise<boolean> {
    for (const guid of new Set(guids)) {
      try {
        await drafts.readCoreVersion(guid)
        notifyRefusal(notify, null, 'Nothing was changed: the block that wire points at exists after all')
        return false
      } catch (error) {
        if (isGone(error)) continue
        notifyRefusal(notify, error, 'Nothing was changed: the block that wire points at could not be checked')
        return false
      }
    }
    return true
  }

  async function fix(shown: PreviewState, intent: 'fix' | 'fix-all'): Promise<void> {
    const areSafe = await areGone(shown.proposals.flatMap(({ recheck }) => recheck))
    await loadTypes(shown)
    if (preview.value !== shown) return
    if (!areSafe) return show(null)
    if (!isAllowed()) return
    const isSame = afterwards(fixesOf(intent, shown.guids)) === afterwards(shown)
    show(null)
    // The changes have become different ones, so the operator sees these first.
    if (!isSame) return previewFix(intent, shown.guids[0]!)

    const changes = shown.proposals.flatMap((proposal) => proposal.changes)
    const changed = new Map(changes.map(({ guid, after }) => [guid, after]))
    const what = changed.size === 1 ? changes[0]!.name : `${changed.size} blocks`
    if (!drafts.updateActions([...changed.values()], { description: `Fix ${what}` })) return
    await drafts.sendBulkUpdate()
    scheduleValidationCheck([...changed.keys()], CHECK_MS)
  }

  return {
    preview,

    async openValidationPreview(guid: string | null, intent: 'fix' | 'fix-all' | 'restore' = 'fix'): Promise<void> {
      if (intent !== 'restore') previewFix(intent, guid)
      else if (guid) await previewRestore(guid)
    },

    closeValidationPreview: (): void => show(null),

    async applyValidationPreview(): Promise<void> {
      const shown = preview.value
      if (shown?.intent === 'leave') {
        leaveConfirmed = true
        drafts.giveUpRefused()
        leave?.(true)
        leave = null
        return show(null)
      }
      if (!shown || !isAllowed()) return
      if (shown.intent !== 'restore') return fix(shown, shown.intent)
      show(null)
      restore(shown)
    },

    /**
     * Asks the operator if refused changes would be lost. It waits for the last edits, which may be refused too, unless
     * a reset holds them up: the operator has agreed to leave before that is done.
     */
    async mayLeave(): Promise<boolean> {
      if (!history.resettingActions.value)
        await Promise.race([drafts.drain(), new Promise((resolve) => setTimeout(resolve, LAST_EDITS_MS))])
      const guids = refusedGuids(validation)
      if (!guids.length && drafts.isLosing()) return askToLeave(LEAVING.unsent.text, LEAVING.unsent.title)
      // After the next sign-in the refused changes are still here.
      const isSignedOut = drafts.hasSessionEnded() || (hasToLeave() && drafts.areTextsKept())
      if (leaveConfirmed || !guids.length || isSignedOut) return true
      if (isLedAway()) return false
      const changes = guids.map((guid) => {
        const before = blocks.records.get(guid) ?? { _meta: { guid }, type: '', in_pins: [], out_pins: [] }
        const lines = [['Its change is lost if you leave']]
        return { guid, name: nameOf(guid, context), before, after: before, lines }
      })
      const title = counted(guids.length, 'block was not saved', 'blocks were not saved')
      show({ intent: 'leave', guids, title, proposals: [{ id: 'leave', changes, recheck: [] }] })
      return new Promise((resolve) => (leave = resolve))
    },
  }
}

/** The blocks after the changes as text, to compare two proposals. */
const afterwards = (state: PreviewState | null): string =>
  JSON.stringify(state?.proposals.map(({ changes }) => changes.map(({ after }) => after)))

export type Preview = ReturnType<typeof createPreview>
