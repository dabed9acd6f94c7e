export const ACCENT_SIZES = ['thin', 'medium', 'thick'] as const
export type AccentSize = (typeof ACCENT_SIZES)[number]

/** How thick the strip in the cluster's colour is drawn; whatever storage holds otherwise counts as thin. */
export const normalizeAccentSize = (value: unknown): AccentSize => ACCENT_SIZES.find((size) => size === value) ?? 'thin'
