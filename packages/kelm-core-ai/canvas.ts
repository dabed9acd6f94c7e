import { fieldsOf, guidOf, present, type Fields, type Row } from './cluster/blocks'

/** The distance from all others at which nobody finds a block on the canvas. */
const FAR = 4000
/** The distance at which one block covers the other. */
const CLOSE = 24

const isFrame = ({ type }: Fields): boolean => type === 'group'

interface Placed {
  name: string
  position: readonly [top: number, left: number]
}

/** The changed blocks that stand far from all others. */
export const strays = (changed: readonly Placed[], all: readonly Placed[]): Placed[] =>
  changed.filter(({ name, position: [top, left] }) => {
    const others = all.filter((one) => one.name !== name)
    const isFar = ({ position }: Placed) => Math.hypot(position[0] - top, position[1] - left) > FAR
    return others.length > 0 && others.every(isFar)
  })

/** The changed blocks that a draft has put somewhere else. */
const moved = (changed: readonly Row[]): Row[] =>
  changed.filter((row) => {
    const { position, is_removed, is_created } = fieldsOf(row)
    return (
      position && !is_removed && !isFrame(fieldsOf(row)) && (is_created || String(row.position) !== String(position))
    )
  })

/** The moved blocks that now stand on top of others. */
export function covering(rows: readonly Row[], changed: readonly Row[]): Row[] {
  const blocks = present(rows).filter((row) => !isFrame(fieldsOf(row)) && fieldsOf(row).position)
  return moved(changed).filter((row) => {
    const [top, left] = fieldsOf(row).position!
    return blocks.some((other) => {
      const [otherTop, otherLeft] = fieldsOf(other).position!
      return guidOf(other) !== guidOf(row) && Math.max(Math.abs(otherTop - top), Math.abs(otherLeft - left)) < CLOSE
    })
  })
}

/** The moved blocks that now stand far from all others. */
export function strayRows(rows: readonly Row[], changed: readonly Row[]): Row[] {
  const lost = new Set(strays(placedRows(moved(changed)), placedRows(rows)).map(({ name }) => name))
  return changed.filter((row) => lost.has(guidOf(row)))
}

export const placedRows = (rows: readonly Row[], nameOf = (guid: string) => guid): Placed[] =>
  present(rows).flatMap((row) => {
    const { position } = fieldsOf(row)
    return position ? [{ name: nameOf(guidOf(row)), position }] : []
  })

export const STRAY =
  'These blocks would stand far from all others, where nobody finds them. Leave their place out, and they get one beside what they are wired to.'
