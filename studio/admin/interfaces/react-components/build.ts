import type { CodeError } from '#components/code-editor/code-errors'
import { failure, Refused } from '#components/form/refusal'
import { address } from '#components/format/address'
import { recordsIn, type Row } from '#components/format/row'
import { isObject, textOf } from '#libs/values'

export const COMPONENTS = '_system/react/components'
export const componentPath = (guid: string): string => `${COMPONENTS}/${address`${guid}`}`

/** The refusal of a component. The cluster builds it before it is stored, and tells the errors. */
export class BuildRefused extends Refused {
  constructor(
    readonly errors: readonly CodeError[],
    buildError: string,
  ) {
    const lines = errors.map(({ message, line, column }) => `${message} at ${line}:${column}`)
    if (buildError || !lines.length)
      lines.push(`Component build failed: ${buildError || 'The cluster gave no reason.'}`)
    super('Errors Building', undefined, undefined, lines)
  }
}

/** Answers a component that was sent, once it is built and stored. */
export async function built(request: Promise<unknown>): Promise<Row> {
  const reply = await request.catch((error: unknown) => {
    throw failure('Component save failed:', error)
  })
  if (isObject(reply) && reply.success !== false) return reply
  const { lint_errors, build_error } = isObject(reply) ? reply : {}
  throw new BuildRefused(recordsIn(lint_errors) as unknown as CodeError[], textOf(build_error))
}
