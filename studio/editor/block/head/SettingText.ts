import { h, type FunctionalComponent } from 'vue'
import { isLong } from '../../model/head-shape'
import type { SettingLine } from '../../model/setting-lines'
import { BlockIcon } from '../../ground/BlockIcon'

interface SettingTextProps {
  line: SettingLine
  isRecording: boolean
}

/** The contents of a settings line. */
export const SettingText: FunctionalComponent<SettingTextProps> = ({ line, isRecording }) => {
  const { icon, value, isEmpty, isLabel, isIndented, isNeeded, tap } = line
  const isBinding = tap && 'command' in tap && tap.command === 'startRecordingKey'
  const text = isBinding && isRecording ? 'Press key combo' : line.text
  const long = isLong(line)
  const look = [isLabel && 'label', long && 'long'].filter(Boolean).join(' ') || undefined
  return [
    isIndented && h('i', { class: 'indent' }),
    icon && h(BlockIcon, { name: icon }),
    isEmpty || look ? h(isEmpty ? 'em' : 'span', { class: look, title: long ? text : undefined }, text) : text,
    value && h('span', { class: long ? 'end long' : 'end' }, value),
    isNeeded && h(BlockIcon, { name: 'warning', class: 'need' }),
  ]
}
SettingText.props = ['line', 'isRecording']
