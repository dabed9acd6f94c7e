import { Plus, Variable } from '@lucide/vue'
import type { ActionRecord } from '../../model/records'
import type { Pick } from '../choice/pick'

/** The names of the variables that the blueprint's blocks of one family use, the block's own first. */
export function variableNames(blocks: ReadonlyMap<string, ActionRecord>, { type, label }: ActionRecord): string[] {
  const [family] = type.split('_')
  const makes = (other: string) =>
    other.endsWith(`${family}_create_variable_from_value`) || other.endsWith('_variable_name')
  const names = [...blocks.values()].flatMap((block) => {
    const wire =
      makes(block.type) && block.in_pins.find(({ in_id, action_guid }) => in_id === 'variable' && action_guid)
    const wired = wire && blocks.get(wire.action_guid!)?.value
    return [wired, block.type.endsWith(`${family}_variable`) && block.label]
  })
  const known = [...new Set(names.filter((name): name is string => typeof name === 'string' && name !== ''))].toSorted()
  return [...known.filter((name) => name === label), ...known.filter((name) => name !== label)]
}

export function variablePicks(
  names: readonly string[],
  text: string,
  current: string | undefined,
  choose: (name: string) => unknown,
): Pick[] {
  const shown = names.filter((name) => name.includes(text))
  const offered: Pick = {
    key: 'new',
    kind: 'offer',
    icon: Plus,
    name: text,
    verb: 'use',
    choose: () => choose(text),
    text: `${shown.length ? 'Use' : 'Press enter to use'} this as the new variable.`,
  }
  return [
    ...(text && !shown.includes(text) ? [offered] : []),
    ...shown.map((name): Pick => ({
      key: name,
      icon: Variable,
      name,
      isChosen: name === current,
      choose: () => choose(name),
      text: 'Use this exsiting variable as the new variable.',
    })),
  ]
}
