const numeric = (value: unknown): number => (typeof value === 'number' && Number.isFinite(value) ? value : 0)

/** Draws all bars as one path. An hour without requests keeps a bar of one pixel. */
export function barsPath(values: readonly unknown[], width: number, height: number): string {
  const most = Math.max(0, ...values.map(numeric))
  const slot = width / values.length
  const bar = Math.max(1, Math.floor(slot) - (slot >= 3 ? 1 : 0))
  return values
    .map((value, index) => {
      const high = Math.max(1, most > 0 ? Math.round((numeric(value) / most) * (height - 1)) : 0)
      return `M${Math.floor(index * slot)} ${height - high}h${bar}v${high}h-${bar}z`
    })
    .join('')
}
