export const ACCENT_SIZES = ['thin', 'medium', 'thick'] as const
export type AccentSize = (typeof ACCENT_SIZES)[number]

/** The thickness of the strip in the cluster's colour. An unknown value in storage counts as thin. */
export const normalizeAccentSize = (value: unknown): AccentSize => ACCENT_SIZES.find((size) => size === value) ?? 'thin'
