/** Reserved for production: no other cluster is ever red. */
export const PRODUCTION_COLOR = '#dc2626'

export const PALETTE = [
  '#3b82f6',
  '#0ea5e9',
  '#06b6d4',
  '#14b8a6',
  '#10b981',
  '#84cc16',
  '#eab308',
  '#f59e0b',
  '#f97316',
  '#8b5cf6',
  '#a855f7',
  '#ec4899',
] as const

export interface ClusterColor {
  color: string
  production: boolean
}

/** A lower-case "#rrggbb", or the empty text for anything else. */
export function normalizeClusterColor(value: unknown): string {
  if (typeof value !== 'string') return ''
  const color = value.trim().toLowerCase()
  return /^#[0-9a-f]{6}$/.test(color) ? color : ''
}

export function clusterColor(
  host: unknown,
  { production = false, configuredColor = '' }: { production?: unknown; configuredColor?: unknown } = {},
): ClusterColor {
  const configured = normalizeClusterColor(configuredColor)
  if (configured) return { color: configured, production: production === true }
  if (typeof host !== 'string' || host === '') return { color: PALETTE[0], production: false }
  if (production === true) return { color: PRODUCTION_COLOR, production: true }
  return { color: PALETTE[hashOf(host.toLowerCase()) % PALETTE.length]!, production: false }
}

/** A number that is always the same for a text: it picks the colour that belongs to a name or guid. */
export function hashOf(text: string): number {
  let hash = 0
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 31) + text.charCodeAt(i)) | 0
  return Math.abs(hash)
}
