import { counted } from '#components/format/texts'
import { refusalCode } from '../../ground/refusal-code'
import { isUnstaged } from './layout-result'
import type { LayoutMode, LayoutResult } from './records'

const WORDS = {
  tidy: { name: 'Tidy', doing: 'Tidying…', done: 'Tidied', same: 'Already tidy. Nothing moved.' },
  arrange: { name: 'Arrange', doing: 'Arranging…', done: 'Arranged', same: 'Already arranged. Nothing moved.' },
} as const

const blocks = (count: number): string => counted(count, 'block')
const unwiredBlocks = (count: number): string => counted(count, 'unwired block')

const was = (count: number): string => (count === 1 ? 'was' : 'were')

export const busyText = (mode: LayoutMode): string => WORDS[mode].doing
export const stepText = (mode: LayoutMode, moved: number): string => `${WORDS[mode].name} ${blocks(moved)}`

export const deletionStepText = (count: number): string => `Delete ${unwiredBlocks(count)}`
export const deletedText = (count: number): string => `Deleted ${blocks(count)} that ${was(count)} wired to nothing.`
export const deletionQuestion = (count: number): string =>
  `Delete ${blocks(count)}? Undo brings ${count === 1 ? 'it' : 'them'} back.`

export interface LayoutSummary {
  readonly headline: string
  readonly notes: readonly string[]
  readonly unwired: string | null
  readonly retry: boolean
}

export function previewHeadline({ moves, unwired }: LayoutResult, mode: LayoutMode): string {
  const what = moves.length ? `move ${blocks(moves.length)}` : `frame ${unwiredBlocks(unwired.length)}`
  return `${WORDS[mode].name} would ${what}.`
}

export function layoutSummary(result: LayoutResult, mode: LayoutMode): LayoutSummary {
  const { moves, leftInPlace, newFrames, unwired } = result
  const conflicts = leftInPlace.conflicts.length
  const foreign = leftInPlace.foreign.length
  const failed = leftInPlace.failed.length
  const has = foreign === 1 ? 'has' : 'have'
  const notes: [isSaid: unknown, text: string][] = [
    [conflicts, `${blocks(conflicts)} changed meanwhile and ${was(conflicts)} left in place.`],
    [foreign, `${blocks(foreign)} ${has} someone else's edit and ${was(foreign)} left in place.`],
    [failed, `${blocks(failed)} could not be moved.`],
    [newFrames.some(isUnstaged), 'The frame for the unwired blocks could not be added.'],
  ]
  const are = unwired.length === 1 ? 'is' : 'are'
  return {
    headline: moves.length ? `${WORDS[mode].done} ${blocks(moves.length)}.` : WORDS[mode].same,
    notes: notes.flatMap(([isSaid, text]) => (isSaid ? text : [])),
    unwired: unwired.length ? `${blocks(unwired.length)} ${are} wired to nothing.` : null,
    retry: conflicts + failed > 0,
  }
}

const REASONS: Readonly<Record<string, string>> = {
  LAYOUT_TIMEOUT: 'Kelm Core did not answer in time. Nothing was changed.',
  LAYOUT_TIMEOUT_STAGED: 'Kelm Core did not answer in time. Reload the blueprint to see what was staged.',
  LAYOUT_WRITES_PENDING: 'Blocks are still being saved. Nothing was changed; try again in a moment.',
  LAYOUT_STAGED_UNSEEN:
    'The layout was staged, but the canvas left edit mode before it arrived. Reload the blueprint to see it.',
}

export function layoutErrorText(error: unknown, mode: LayoutMode): string {
  const code = refusalCode(error)
  if (code === 'BLUEPRINT_HAS_NO_ACTIONS') return `There are no blocks to ${mode}.`
  return Object.hasOwn(REASONS, code) ? REASONS[code]! : `${WORDS[mode].name} failed: ${code || 'unknown error'}`
}

export function missingLayoutText(version: string | null): string {
  const core = version?.trim() ? `Kelm Core (${version.trim()})` : 'Kelm Core'
  return `The current version of ${core} doesn't support the Tidy feature yet.`
}
