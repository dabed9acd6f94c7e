import { guidOf, valueAt, type Row } from '#components/format/row'
import { relativeTime } from '#components/table/cells/values'
import { blockColor } from '#core/blueprints/block-colors'
import { blockAddress } from '#core/blueprints/short-ids'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { textOf } from '#libs/values'
import { Eye } from '@lucide/vue'
import { h, type VNodeChild } from 'vue'
import { RouterLink } from 'vue-router'

/** The data that a cell in a list of blocks is drawn from. */
export interface BlockCell {
  block: Row
  /** The title of the block's blueprint, or the guid while no title is known. */
  blueprint: string
  /** A press shows the block in this window, not in a new one. */
  isHere: boolean
}

export interface BlockColumn {
  title: string
  /** A column without a width takes the rest. */
  width?: string
  draw(cell: BlockCell): VNodeChild
}

/** The address of a block on the canvas of its blueprint. */
export const blockPage = (block: Row): string =>
  blockAddress(ClusterRest.customHost, textOf(block.blueprint_guid), guidOf(block))

function link({ block, isHere }: BlockCell, content: VNodeChild, look: object = { class: 'row-title' }): VNodeChild {
  if (!textOf(block.blueprint_guid)) return h('span', look, [content])
  return h(RouterLink, { to: blockPage(block), target: isHere ? undefined : '_blank', ...look }, () => content)
}

const timeColumn = (title: string, path: string, width = '160px'): BlockColumn => ({
  title,
  width,
  draw: ({ block }) => relativeTime(valueAt(block, path)),
})

export const CREATED = timeColumn('Created', '_meta.created')
export const UPDATED = timeColumn('Last Modified', '_meta.updated')

export const TYPE: BlockColumn = {
  title: 'Type',
  draw(cell) {
    const type = textOf(cell.block.type)
    const color = blockColor({ ...cell.block, type }, window.type_colors)
    return link(cell, [h('span', { class: 'dot block-dot', style: { '--kind': color } }), type])
  },
}

export const DESCRIBED_TYPE: BlockColumn = {
  ...TYPE,
  draw: (cell) => [TYPE.draw(cell), h('small', { class: 'sub cut' }, textOf(cell.block.description) || '-')],
}

export const BLUEPRINT: BlockColumn = { title: 'Blueprint', draw: (cell) => link(cell, cell.blueprint) }

export const VIEW: BlockColumn = {
  title: 'View',
  draw: (cell) =>
    link(cell, h(Eye), { class: 'btn btn-quiet btn-small btn-icon', title: 'View', 'aria-label': 'View' }),
}
