import { buttons } from './buttons'
import type { DrawCell } from './cell'
import { composites } from './composites'
import { links } from './links'
import { values } from './values'

/** All kinds of cells that a column can name in `convert`. */
export const CELL_KINDS = { ...links, ...buttons, ...values, ...composites }
export type CellKind = keyof typeof CELL_KINDS

const CELL_CLASSES: Partial<Record<CellKind, string>> = {
  'queue-running-since': 'dt-queue-relative',
  'queue-took': 'dt-queue-relative',
  'setting-value': 'dt-setting-value',
}
const CENTERED: readonly CellKind[] = [
  'remove-item',
  'apihistory-details',
  'users-scopes',
  'users-actions',
  'blueprint-storages',
  'blueprint-fields',
  'templates-revisions',
  'blueprint-restore',
]
for (const kind of CENTERED) CELL_CLASSES[kind] = 'text-center contains-button'

export const cellClass = (kind: string | undefined): string | undefined =>
  kind && Object.hasOwn(CELL_CLASSES, kind) ? CELL_CLASSES[kind as CellKind] : undefined

export const drawingOf = (kind: string | undefined): DrawCell | undefined =>
  kind && Object.hasOwn(CELL_KINDS, kind) ? CELL_KINDS[kind as CellKind] : undefined
