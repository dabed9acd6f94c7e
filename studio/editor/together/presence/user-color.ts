import { hashOf } from '#libs/cluster-color'
import type { TypeColors } from '#core/blueprints/block-colors'

/** The colours that tell users apart: those of the pins. */
export const userPalette = (types: readonly string[], colors: TypeColors): string[] =>
  types.flatMap((type) => colors[`${type}_main`] ?? [])

/** The same user has the same colour in every window that has the same palette. */
export const getUserColorByGuid = (guid: string, palette: readonly string[]): string =>
  palette[hashOf(guid) % palette.length] ?? '54, 133, 252'
