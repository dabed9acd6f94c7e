import { AppWindow, Box, Frame, Globe, MessageSquare, SquareFunction } from '@lucide/vue'
import type { Component } from 'vue'
import type { ActionRecord } from '../../model/records'
import { isEndpoint } from '../../model/setting-rows/type-groups'

const ICONS: readonly (readonly [fits: (block: ActionRecord) => boolean, icon: Component])[] = [
  [({ type }) => type === 'group', Frame],
  [(block) => isEndpoint(block) && block.type.includes('page'), AppWindow],
  [isEndpoint, Globe],
  [({ type }) => type.includes('custom_function'), SquareFunction],
  [({ type }) => type.startsWith('comment'), MessageSquare],
]

/** The icon of a block in a list. */
export const iconOf = (block: ActionRecord): Component => ICONS.find(([fits]) => fits(block))?.[1] ?? Box
