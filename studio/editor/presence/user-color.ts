import type { TypeColors } from '../model/colors'

/** The colours that tell users apart: those of the pins. */
export const userPalette = (types: readonly string[], colors: TypeColors): string[] =>
  types.flatMap((type) => colors[`${type}_main`] ?? [])

/** The same user has the same colour in every window that has the same palette. */
export function getUserColorByGuid(guid: string, palette: readonly string[]): string {
  let hash = 0
  for (let at = 0; at < guid.length; at++) hash = (Math.imul(hash, 31) + guid.charCodeAt(at)) | 0
  return palette[Math.abs(hash) % palette.length] ?? '54, 133, 252'
}
