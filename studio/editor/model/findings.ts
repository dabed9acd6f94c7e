import { recordsIn } from '#components/format/row'
import { isObject } from '#libs/values'
import type { ActionRecord } from './records'

/** A problem of a block. */
export interface ValidationFinding {
  /**
   * "error": the cluster refuses the block, or would. "choice": the block is stored, but its author should look at the
   * wiring. "stored": the write was accepted, but this block wasn't stored.
   */
  readonly grade: 'error' | 'choice' | 'stored'
  /** The check that found it: of one block's fields, of the wiring, while storing, or by the editor itself. */
  readonly source: 'shape' | 'graph' | 'store' | 'canvas'
  readonly guid: string | null
  /** The block's index in the list that was sent. */
  readonly index: number | null
  readonly key: string | null
  /** The setting, or an entry as in "in_pins[2].in_id". */
  readonly path: string | null
  readonly code: string
  readonly pin: string | null
  /** The guid of the block at the other end of the wire. */
  readonly target: string | null
  readonly wire: unknown
  readonly didYouMean: string | null
  readonly allowed: readonly string[] | null
  /** A second path that clashes with `path`. */
  readonly conflict: string | null
  /** The cluster's own sentence. */
  readonly message: string | null
}

/** "unreadable": the cluster refused the write, and its answer doesn't tell because of which block. */
export interface RefusalReading {
  readonly kind: 'none' | 'validation' | 'unreadable'
  readonly findings: readonly ValidationFinding[]
}

type Docs = readonly Pick<ActionRecord, '_meta'>[]
type Answer = Record<string, unknown>
type Raw = { readonly [Key in keyof ValidationFinding]?: unknown }

const textOr = <T>(value: unknown, other: T): string | T => (typeof value === 'string' && value ? value : other)

/** Makes a finding of whatever a cluster sends, so that each field is there and of its type. */
export function makeFinding(raw: Raw & Pick<ValidationFinding, 'grade' | 'source'>): ValidationFinding {
  const { grade, source, index, allowed, message } = raw
  return {
    grade,
    source,
    code: textOr(raw.code, 'unknown'),
    wire: raw.wire || null,
    guid: textOr(raw.guid, null),
    key: textOr(raw.key, null),
    path: textOr(raw.path, null),
    pin: textOr(raw.pin, null),
    target: textOr(raw.target, null),
    didYouMean: textOr(raw.didYouMean, null),
    conflict: textOr(raw.conflict, null),
    index: Number.isInteger(index) ? (index as number) : null,
    allowed: Array.isArray(allowed) ? allowed.map(String) : null,
    message: typeof message === 'string' ? message : null,
  }
}

const guidAt = (docs: Docs, index: unknown): string | null =>
  Number.isInteger(index) ? (docs[index as number]?._meta?.guid ?? null) : null

function shapeFinding(error: Answer, where: Pick<Raw, 'guid' | 'index' | 'key'>): ValidationFinding {
  const { path, code, did_you_mean: didYouMean, allowed, conflict, message } = error
  return makeFinding({ grade: 'error', source: 'shape', ...where, path, code, didYouMean, allowed, conflict, message })
}

function graphFindings(issues: unknown, grade: 'error' | 'choice', docs: Docs): ValidationFinding[] {
  return recordsIn(issues)
    .filter(({ severity }) => severity !== 'warning')
    .map(({ guid, index, reason, pin, target, wire }) => {
      const found = { guid: guid || guidAt(docs, index), index, code: reason, pin, target, wire }
      return makeFinding({ ...found, grade, source: 'graph' })
    })
}

/** The findings in a refused write. The error carries the fields of the cluster's answer. */
export function findingsFromRefusal(error: unknown, docs: Docs): RefusalReading {
  if (!error) return { kind: 'none', findings: [] }
  const findings = isObject(error) ? refused(error, docs) : []
  return { kind: findings.length ? 'validation' : 'unreadable', findings }
}

function refused({ error: code, items, index, key, validation_errors }: Answer, docs: Docs): ValidationFinding[] {
  if (code === 'STRICT_VALIDATION_FAILED') return graphFindings(items, 'error', docs)
  if (code !== 'VALIDATION_FAILED') return []
  if (!Array.isArray(items)) {
    const where = { guid: guidAt(docs, index), index, key }
    return recordsIn(validation_errors).map((error) => shapeFinding(error, where))
  }
  return recordsIn(items).flatMap((item) => {
    const where = { guid: item.guid || guidAt(docs, item.index), index: item.index }
    return recordsIn(item.errors).map((error) => shapeFinding(error, where))
  })
}

const MESSAGE = 'message='

/** The findings in the answer to a write that was accepted. */
export function findingsFromWriteResult(result: unknown, docs: Docs): ValidationFinding[] {
  if (!isObject(result)) return []
  const failed = isObject(result.failed) ? Object.entries(result.failed) : []
  return [
    ...graphFindings(result.warnings, 'choice', docs),
    ...failed.map(([guid, reason]) => {
      const text = typeof reason === 'string' ? reason : ''
      const code = text.includes('FIELD_MAPPING_CONFLICT') ? 'FIELD_MAPPING_CONFLICT' : 'NOT_STORED'
      const at = text.indexOf(MESSAGE)
      const message = (at < 0 ? text : text.slice(at + MESSAGE.length)).trim()
      return makeFinding({ grade: 'stored', source: 'store', guid, code, message })
    }),
    ...recordsIn(result.conflicts).map(({ guid, error }) =>
      makeFinding({ grade: 'stored', source: 'store', guid, code: error || 'DOCUMENT_HASH_MISMATCH' }),
    ),
  ]
}

/** The findings that the cluster would have if the blocks were written now. */
export function findingsFromValidateResult(reply: unknown, docs: Docs): ValidationFinding[] {
  if (!isObject(reply)) return []
  // For a single block the cluster sends its entry without a list around it.
  const results = Array.isArray(reply.results) ? reply.results : [reply.results ?? reply]
  return [
    ...results.flatMap((entry, index) =>
      recordsIn(isObject(entry) && entry.errors).map((error) =>
        shapeFinding(error, { guid: guidAt(docs, index), index }),
      ),
    ),
    ...graphFindings(reply.graph_errors, 'error', docs),
    ...graphFindings(reply.graph_warnings, 'choice', docs),
  ]
}
