/** The rows that are drawn: from `first` up to `end`, with the height of all others above and below them. */
export interface RowWindow {
  first: number
  end: number
  above: number
  below: number
}

/** The height of a row before any was measured. */
const USUAL_HEIGHT = 41

/**
 * Finds the rows of a long list that are near the screen. Rows differ in height; those that were never drawn count as
 * high as the others are on average.
 */
export function createRowHeights() {
  const heights = new Map<string, number>()
  let sum = 0

  const average = () => (heights.size ? sum / heights.size : USUAL_HEIGHT)

  return {
    measure(key: string, height: number): void {
      sum += height - (heights.get(key) ?? 0)
      heights.set(key, height)
    },

    forget(): void {
      heights.clear()
      sum = 0
    },

    /** `from` and `to` are pixels below the top of the first row. */
    window(keys: readonly string[], from: number, to: number): RowWindow {
      const usual = average()
      const found: RowWindow = { first: -1, end: keys.length, above: 0, below: 0 }
      let top = 0
      keys.forEach((key, index) => {
        const height = heights.get(key) ?? usual
        if (top + height <= from) found.above += height
        else if (top >= to) {
          found.end = Math.min(found.end, index)
          found.below += height
        } else if (found.first < 0) found.first = index
        top += height
      })
      if (found.first < 0) found.first = found.end
      return found
    },

    topOf(keys: readonly string[], index: number): number {
      const usual = average()
      return keys.slice(0, index).reduce((top, key) => top + (heights.get(key) ?? usual), 0)
    },
  }
}
