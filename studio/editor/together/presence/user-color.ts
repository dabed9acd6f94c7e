import { hashOf } from '#libs/cluster-color'
import type { TypeColors } from '#core/blueprints/block-colors'

/** The colours that tell users apart, which are those of pins. */
export const userPalette = (types: readonly string[], colors: TypeColors): string[] =>
  types.flatMap((type) => colors[`${type}_main`] ?? [])

/** The colour of a user. It is the same in all windows with the same palette. */
export const getUserColorByGuid = (guid: string, palette: readonly string[]): string =>
  palette[hashOf(guid) % palette.length] ?? '54, 133, 252'
