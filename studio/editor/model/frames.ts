import type { ActionRecord } from './records'

/** The blocks in a frame, with the frame itself. A block belongs to it if its top left corner lies inside. */
export function blocksInFrame(
  { position, width, height }: ActionRecord,
  blocks: Iterable<ActionRecord>,
): ActionRecord[] {
  if (!position) return []
  const [top, left] = position
  return [...blocks].filter((block) => {
    const [down, right] = block.position ? [block.position[0] - top, block.position[1] - left] : [-1, -1]
    return down >= 0 && right >= 0 && down <= (height || 50) && right <= (width || 50)
  })
}
