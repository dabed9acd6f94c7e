import type { Flow } from './interpreter'

/** Characters of JSON above which a value stays on the cluster until somebody asks for it. */
const LARGEST_SENT = 20_000

const rounded = (ms: number): number => Math.round(ms * 1000) / 1000

/** Large objects go from block to block, and are measured once. */
const sizes = new WeakMap<object, number>()

function sizeOf(value: unknown): number {
  if (typeof value === 'string') return value.length
  if (typeof value !== 'object' || value === null) return 0
  const size = sizes.get(value) ?? JSON.stringify(value).length
  sizes.set(value, size)
  return size
}

export const isLarge = (value: unknown): boolean => sizeOf(value) > LARGEST_SENT

/** The values that a flow left at the pins, as studios read them. `withShown` also tells the flows inside it apart. */
export function valueSetOf(flow: Flow, withShown: boolean): Record<string, unknown> {
  const values: Record<string, unknown> = {}
  for (const [guid, { outputs, time, constant }] of flow.blocks) {
    values[`er_executed_${guid}`] = true
    if (!constant) values[`er_executed_time_${guid}`] = rounded(time)
    for (const [pin, value = null] of Object.entries(outputs)) {
      const large = isLarge(value)
      values[`${guid}_pin_out_${pin}`] = large
        ? { bp_internal_values: true, bp_value_key: `${flow.path}/${guid}/${pin}` }
        : value
    }
  }
  for (const [guid, flows] of flow.inner) {
    values[`foreach_${guid}`] = flows.map(({ path, start, shown }, index) => {
      const told = withShown && shown !== undefined && !isLarge(shown)
      return { index, path, ...(told && { values: { [`${start}_pin_out_exposed_data`]: shown } }) }
    })
  }
  return values
}

/** A large value, by the key that a value set has in its place. */
export function largeValue(flows: ReadonlyMap<string, Flow>, key: string): unknown {
  const [path = '', guid = '', pin = ''] = key.split(/\/([^/]*)\/(.*)/s)
  return flows.get(path)?.blocks.get(guid)?.outputs[pin] ?? null
}
