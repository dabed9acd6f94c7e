import { address } from '#components/format/address'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { h, type FunctionalComponent } from 'vue'
import { RouterLink } from 'vue-router'

const PART = /(`[^`]+`|\*\*[^*]+\*\*|\[[^\]]+\]\([^)]+\))/

function drawn(part: string) {
  if (part.startsWith('`')) return h('code', part.slice(1, -1))
  if (part.startsWith('**')) return h('b', part.slice(2, -2))
  const [, text, target = ''] = /^\[(.+)\]\((.+)\)$/.exec(part) ?? []
  if (!text) return part
  if (target.startsWith('https:')) return h('a', { href: target, target: '_blank', rel: 'noopener noreferrer' }, text)
  return h(RouterLink, { to: address`/${ClusterRest.customHost}/${target}` }, () => text)
}

/** Draws a sentence with `code`, **stress** and [a link](audit), which leads to a page of this cluster or outside. */
export const RichText: FunctionalComponent<{ text: string }> = ({ text }) => text.split(PART).map(drawn)
RichText.props = ['text']

/** Such a sentence as it is read, without its marks. */
export const plainTextOf = (text: string): string => text.replace(/\[([^\]]+)\]\([^)]+\)/g, '$1').replace(/`|\*\*/g, '')
