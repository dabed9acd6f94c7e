import { computed, shallowReactive } from 'vue'
import { CHECKBOX_COLUMN, DELETE_COLUMN, isOwnColumn, type TableColumn, type TableProps } from '../types'
import { roomFor } from './column-room'
import { readPreference, writePreference } from '#core/window/preferences'

const DENSITIES = ['compact', 'normal', 'comfortable'] as const
export type Density = (typeof DENSITIES)[number]

const DENSITY_KEY = 'dt:density'

/** The columns of a list, and the distance between its rows. */
export function createColumns(props: TableProps, storageKey: string) {
  const { columns, select, removeApi } = props
  const key = `dt-cols:${storageKey}`
  const baseColumns: readonly TableColumn[] = [
    ...(select === true ? [{ name: CHECKBOX_COLUMN, convert: 'select' as const, width: '40px' }] : []),
    ...columns,
    ...(removeApi && !columns.some(({ convert }) => convert === 'remove-item')
      ? [{ name: DELETE_COLUMN, as: 'Delete', convert: 'remove-item' as const, width: '68px' }]
      : []),
  ]
  const hiddenAtFirst = baseColumns.filter(({ defaultHidden }) => defaultHidden).map(({ name }) => name)

  const state = shallowReactive({
    baseColumns,
    hiddenColumns: storedNames(readPreference(key)) ?? hiddenAtFirst,
    density: DENSITIES.find((one) => one === readPreference(DENSITY_KEY)) ?? ('normal' as Density),

    /** The table's width in a small window. */
    pixels: undefined as number | undefined,

    /** The columns beside each other. In a small window others go below the text of the row's main column. */
    shown: (): readonly TableColumn[] => room.value.inRow,
    below: (): readonly TableColumn[] => room.value.below,
    isMain: (column: TableColumn): boolean => column === room.value.main,
    widthOf: (column: TableColumn): string => {
      const { widths } = room.value
      if (widths) return state.isMain(column) ? 'auto' : `${widths.get(column)}px`
      // A column that holds just an icon is never squeezed to nothing.
      const { width = 'auto' } = column
      return /^[0-3]%$/.test(width) ? '64px' : width
    },
    isShown: (column: TableColumn): boolean =>
      isOwnColumn(column.name) || column.alwaysVisible === true || !state.hiddenColumns.includes(column.name),
    /** The columns that the operator may hide. */
    listed: (): readonly TableColumn[] =>
      baseColumns.filter((column) => column.name && !isOwnColumn(column.name) && !column.alwaysVisible),

    toggleColumnVisibility(name: string): void {
      const isHidden = state.hiddenColumns.includes(name)
      if (!isHidden && state.listed().filter(state.isShown).length <= 1) return
      hide(isHidden ? state.hiddenColumns.filter((one) => one !== name) : [...state.hiddenColumns, name])
    },

    resetColumns: (): void => hide(hiddenAtFirst),

    cycleDensity(): void {
      state.density = DENSITIES[(DENSITIES.indexOf(state.density) + 1) % DENSITIES.length]!
      writePreference(DENSITY_KEY, state.density)
    },
  })

  function hide(names: readonly string[]): void {
    state.hiddenColumns = names
    writePreference(key, JSON.stringify(names))
  }

  const chosen = computed(() => baseColumns.filter(state.isShown))
  const room = computed(() => roomFor(chosen.value, props, state.pixels))
  return state
}

function storedNames(stored: string | null): readonly string[] | undefined {
  try {
    const names: unknown = JSON.parse(stored ?? '')
    return Array.isArray(names) ? names.map(String) : undefined
  } catch {
    return undefined
  }
}

export type Columns = ReturnType<typeof createColumns>
