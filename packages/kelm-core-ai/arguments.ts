// The arguments of tools: one description for the model, for the check of what it sends, and for the types of the code.

import { GUID } from '#libs/blueprint-guid'
import { isObject } from '#libs/values'

export interface Schema {
  type?: string
  description?: string
  enum?: readonly unknown[]
  pattern?: string
  items?: Schema
  anyOf?: readonly Schema[]
  minimum?: number
  maximum?: number
}

export interface InputSchema {
  [more: string]: unknown
  type: 'object'
  properties: Record<string, Schema>
  required: string[]
  additionalProperties: false
}

export interface Arg<T> {
  schema: Schema
  needed?: true
  /** Exists for the types alone. */
  readonly value?: () => T
}

export type Given<A> = { [K in keyof A]: A[K] extends Arg<infer T> ? T : never }

type Maybe<T> = Arg<T | undefined>

/** The largest page that a list is asked for. */
const MOST = 500

const one =
  <T>(schema: Schema) =>
  (description: string): Maybe<T> => ({ schema: { ...schema, description } })

export const text = one<string>({ type: 'string' })
export const guid = one<string>({ type: 'string', pattern: GUID.source })
export const guids = one<string[]>({ type: 'array', items: { type: 'string', pattern: GUID.source } })
export const texts = one<string[]>({ type: 'array', items: { type: 'string' } })
export const flag = one<boolean>({ type: 'boolean' })
export const count = one<number>({ type: 'integer', minimum: 0, maximum: MOST })
export const whole = one<number>({ type: 'integer', minimum: 0 })
export const fields = one<Record<string, unknown>>({ type: 'object' })
export const records = one<Record<string, unknown>[]>({ type: 'array', items: { type: 'object' } })
export const textOrTexts = one<string | string[]>({
  anyOf: [{ type: 'string' }, { type: 'array', items: { type: 'string' } }],
})
export const textOrNumber = one<string | number>({ anyOf: [{ type: 'string' }, { type: 'integer' }] })
export const oneOf = <const T extends string>(values: readonly T[], description: string): Maybe<T> => ({
  schema: { type: 'string', enum: values, description },
})

export const needed = <T>(arg: Maybe<T>): Arg<T> => ({ schema: arg.schema, needed: true })

export function schemaOf(args: Record<string, Arg<unknown>>): InputSchema {
  const all = Object.entries(args)
  return {
    type: 'object',
    properties: Object.fromEntries(all.map(([name, { schema }]) => [name, schema])),
    required: all.filter(([, arg]) => arg.needed).map(([name]) => name),
    additionalProperties: false,
  }
}

const KINDS: Record<string, [fits: (value: unknown) => boolean, words: string]> = {
  string: [(value) => typeof value === 'string', 'a text'],
  boolean: [(value) => typeof value === 'boolean', 'true or false'],
  integer: [Number.isInteger, 'a whole number'],
  array: [Array.isArray, 'a list'],
  object: [isObject, 'a record'],
}

/** The first thing that is wrong with the arguments, in words for the model. */
export function wrongArgument(tool: string, { properties, required }: InputSchema, args: object): string | null {
  for (const name of Object.keys(args)) {
    if (Object.hasOwn(properties, name)) continue
    const taken = Object.keys(properties).join(', ') || 'none'
    return `${tool} does not take \`${name.slice(0, 200)}\`. It takes: ${taken}.`
  }
  const missing = required.find((name) => (args as Record<string, unknown>)[name] === undefined)
  if (missing) return `${tool} needs \`${missing}\`: ${properties[missing]!.description}`
  for (const [name, value] of Object.entries(args)) {
    const fault = value === undefined ? null : faultOf(value, properties[name]!)
    if (fault) return `\`${name}\` has to be ${fault}.`
  }
  return null
}

/** What the value should have been, in words; null when it is right. */
function faultOf(value: unknown, schema: Schema): string | null {
  if (schema.anyOf) {
    const faults = schema.anyOf.map((one) => faultOf(value, one))
    return faults.includes(null) ? null : faults.join(' or ')
  }
  const [fits, words] = KINDS[schema.type!]!
  if (schema.enum && !schema.enum.includes(value)) return `one of: ${schema.enum.join(', ')}`
  if (!fits(value)) return words
  if (schema.pattern && !new RegExp(schema.pattern).test(value as string)) {
    return 'a whole guid, as the other tools answer it (`search_blueprints` finds those of blueprints)'
  }
  if ((value as number) < (schema.minimum ?? -Infinity) || (value as number) > (schema.maximum ?? Infinity)) {
    return `a number from ${schema.minimum} to ${schema.maximum ?? 'any'}`
  }
  const wrong = schema.items && (value as unknown[]).map((item) => faultOf(item, schema.items!)).find(Boolean)
  return wrong ? `a list in which each entry is ${wrong}` : null
}
