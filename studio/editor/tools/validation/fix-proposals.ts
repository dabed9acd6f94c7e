import type { ValidationFinding } from '../../model/findings'
import type { ActionRecord } from '../../model/records'
import { FINDING_FIXES, siteOf, type CopyOf, type Fields, type FixStep } from './fix-rules'
import { blockLabel, codeWord, say, type ValidationContext, type Words } from '../../model/words'

export interface ProposedChange {
  readonly guid: string
  readonly name: string
  readonly before: ActionRecord
  readonly after: ActionRecord
  /** Descriptions of the changes, one for each step. */
  readonly lines: readonly Words[]
}

/** Changes that belong together. */
export interface FixProposal {
  readonly id: string
  readonly changes: readonly ProposedChange[]
  /** Guids of blocks that must be missing on the cluster too before the repair is made. */
  readonly recheck: readonly string[]
}

type Findings = readonly ValidationFinding[]

interface Group {
  readonly guids: Set<string>
  readonly codes: string[]
  readonly steps: FixStep[]
}

const copyOfJson = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T

export const nameOf = (guid: string, context: ValidationContext): string => blockLabel(guid, context) ?? 'a block'

/** Safe repairs for these findings, each with the blocks as they will be after all repairs. */
export function fixProposals(findings: Findings, context: ValidationContext): FixProposal[] {
  const copies = new Map<string, Fields>()
  const copyOf: CopyOf = (guid) => {
    const block = typeof guid === 'string' && !copies.has(guid) ? context.block(guid) : undefined
    if (block) copies.set(block._meta.guid, copyOfJson(block))
    return copies.get(guid as string)
  }

  const fixes = findings.flatMap((finding) => {
    const { code, grade } = finding
    if (grade === 'stored' || !Object.hasOwn(FINDING_FIXES, code)) return []
    const site = siteOf(finding, copyOf, context)
    const steps = site && FINDING_FIXES[code]!(site)
    return steps ? [{ code, steps }] : []
  })
  for (const { apply } of fixes.flatMap(({ steps }) => steps)) apply()

  const groups: Group[] = []
  for (const { code, steps } of fixes) {
    let group = groups.find(({ guids }) => steps.some(({ guid }) => guids.has(guid)))
    if (!group) groups.push((group = { guids: new Set(), codes: [], steps: [] }))
    for (const { guid } of steps) group.guids.add(guid)
    group.codes.push(code)
    group.steps.push(...steps)
  }

  return groups.map(({ guids, codes, steps }) => ({
    id: `fix:${[...guids].sort().join()}:${codes.join()}`,
    changes: [...guids].map((guid) => ({
      guid,
      name: nameOf(guid, context),
      before: context.block(guid)!,
      after: copies.get(guid) as unknown as ActionRecord,
      lines: steps.filter((step) => step.guid === guid).map(({ line }) => line),
    })),
    recheck: steps.flatMap(({ recheck }) => recheck ?? []),
  }))
}

/** Fields that mean nothing to the operator. */
const UNSAID = ['_meta', '_unread', 'unsaved', 'searchresults', 'modified_user', 'is_created']
const WIRES = ['in_pins', 'out_pins']

/** The change that puts a refused block back to what the cluster has. */
export function restoreProposal(before: ActionRecord, after: ActionRecord, name: string): FixProposal {
  const guid = after._meta.guid || before._meta.guid
  const differs = (key: string) => JSON.stringify(before[key]) !== JSON.stringify(after[key])
  const settings = [...new Set([...Object.keys(before), ...Object.keys(after)])]
    .filter((key) => differs(key) && key !== 'position' && !WIRES.includes(key) && !UNSAID.includes(key))
    .sort()
  const lines: Words[] = [
    ...(differs('position') ? [['Move it back to where it was']] : []),
    ...(WIRES.some(differs) ? [['Put its wires back as they were saved']] : []),
    ...settings.map((key) => say`Put back its setting ${codeWord(key)}`),
  ]
  if (!lines.length) lines.push(['Drop your change to this block'])
  return { id: `restore:${guid}`, changes: [{ guid, name, before, after, lines }], recheck: [] }
}
