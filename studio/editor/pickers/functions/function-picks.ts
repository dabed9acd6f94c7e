import { textOf } from '#libs/values'
import { Plus, SquareFunction } from '@lucide/vue'
import { type TypeColors } from '#core/blueprints/block-colors'
import { pinColor } from '../../model/colors'
import type { ActionRecord } from '../../model/records'
import type { Pick, PickPin } from '../choice/pick'

/** What the rows can do. */
interface FunctionSteps {
  choose(called: ActionRecord): unknown
  create(name: string): unknown
}

interface FunctionContext {
  /** The guid of the function that the block calls. */
  readonly current?: string
  readonly colors: TypeColors
  /** The blocks that come with a new function. */
  readonly companions: readonly PickPin[]
}

const SHOWN_PINS = 6

function kindOf({ type, is_public }: ActionRecord): string {
  if (type.startsWith('state_')) return 'state'
  return is_public ? 'execute_function' : 'private_function'
}

export function functionPicks(
  found: readonly ActionRecord[],
  text: string,
  { current, colors, companions }: FunctionContext,
  { choose, create }: FunctionSteps,
): Pick[] {
  const offer: Pick = {
    key: 'new',
    kind: 'offer',
    icon: Plus,
    name: text,
    blocks: companions,
    choose: () => create(text),
    text: 'Creating as new private state function, just hit enter!',
  }
  return [
    ...(text ? [offer] : []),
    ...found.map((block): Pick => {
      const { _meta, event, is_public, description, blueprint_folder: folder, blueprint_title: title } = block
      const pins = [...(block.pre_custom_out_pins ?? []), ...(block.custom_out_pins ?? [])].filter(Boolean)
      const labels = pins.slice(0, SHOWN_PINS).map(({ id, state, type, required }) => ({
        name: state || id,
        color: pinColor(type, colors),
        isOptional: required === false,
      }))
      return {
        key: _meta.guid,
        icon: SquareFunction,
        color: colors[`${kindOf(block)}_main`] ?? colors.function_main,
        name: event || '(function without name)',
        note: folder ? `${textOf(folder)}, ${is_public ? 'public' : 'private'}` : textOf(title),
        text: textOf(description),
        pins: pins.length > SHOWN_PINS ? [...labels, { name: '... (more)' }] : labels,
        choose: () => choose(block),
        // The current function can be chosen again, which updates the pins that it brings.
        ...(_meta.guid === current && { isChosen: true, verb: 'refresh' }),
      }
    }),
  ]
}
