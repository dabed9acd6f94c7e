import { buttons } from './buttons'
import type { TableColumn } from '../types'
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
const NUMBERS: readonly CellKind[] = ['apihistory-duration', 'approx', 'templates-revisions-actions']
for (const kind of NUMBERS) CELL_CLASSES[kind] = 'number'

export function cellClass({ convert, type }: Pick<TableColumn, 'convert' | 'type'>): string | undefined {
  if (convert) return Object.hasOwn(CELL_CLASSES, convert) ? CELL_CLASSES[convert] : undefined
  return type === 'number' ? 'number' : undefined
}

export const drawingOf = (kind: string | undefined): DrawCell | undefined =>
  kind && Object.hasOwn(CELL_KINDS, kind) ? CELL_KINDS[kind as CellKind] : undefined
