import { fieldsOf } from '#libs/values'
import type { Logger } from '../../lib/types'
import { unknownArgument } from '../process/path-pins'
import type { ToolDefinition, ToolResult } from '../process/types'
import type { OffscreenRender } from './offscreen-render'
import type { Picture } from './picture'
import type { Screenshot } from './screenshot'

/** Tells a model that a tool acts in the application, not on the cluster. */
export const STUDIO_PREFIX = 'studio_'

type Arguments = Record<string, unknown>
interface StudioTool extends ToolDefinition {
  inputSchema: { type: 'object'; properties: object; required?: string[] }
  handler(cluster: string, args: Arguments): Promise<ToolResult>
}

export type StudioTools = ReturnType<typeof createStudioTools>

/** The tools that only the application itself can carry out. They fail with a sentence for the model. */
export function createStudioTools({
  screenshot,
  offscreen,
  log,
}: {
  screenshot: Screenshot
  offscreen?: OffscreenRender | null
  log: Pick<Logger, 'info'>
}) {
  const tools: StudioTool[] = [
    {
      name: `${STUDIO_PREFIX}screenshot_blueprint`,
      description:
        'Capture the blueprint canvas as the operator currently sees it, optionally framed on part of it. Use it to ' +
        'check what a flow actually looks like (layout, wiring, which blocks sit where, whether an edit landed as ' +
        'meant) rather than inferring that from the action list. Pass guids to frame specific actions: one, or several ' +
        'framed together; leave everything out to frame the whole blueprint. Needs a Kelm Studio window open on this ' +
        'cluster and captures that window, so it shows exactly what the person you are working with is looking at.',
      inputSchema: {
        type: 'object',
        properties: {
          blueprint: text('Blueprint guid to show. Omit to capture whatever the window is already on.'),
          guids: texts('Action guids to frame. One centres that action; several frame all of them together.'),
          fit: flag('Set false to capture the camera exactly where the operator left it, without reframing.'),
          select: flag(
            'Also highlight the framed actions in the app so the operator sees which blocks you mean. The highlight ' +
              'stays up after the capture until they click empty canvas.',
          ),
        },
      },
      async handler(cluster, args) {
        const { guids, target, select } = frameOf(args)
        const blueprint = isText(args.blueprint) ? args.blueprint : null
        const shot = await screenshot.capture({ cluster, blueprint, target, fit: args.fit !== false, select })
        const size = `captured at ${shot.width}x${shot.height}`
        const framed = guids.length ? `framed on ${guids.length} action(s)` : 'whole canvas'
        return answer(`Blueprint ${shot.blueprint ?? '(unknown)'} on ${cluster}, ${size}, ${framed}.`, shot)
      },
    },
  ]
  if (offscreen) {
    tools.push({
      name: `${STUDIO_PREFIX}render_blueprint`,
      description:
        'Render a blueprint offscreen from the desktop cache and screenshot the result, without touching any window ' +
        'the operator has open. Use it when no studio window is open on the cluster, when the operator is actively ' +
        'working in theirs, or when offline: a cached blueprint renders with no network. Pass guids to frame specific ' +
        'actions. The blueprint must be in the desktop cache (opened once, or synced); the error says so when it is ' +
        `not. ${STUDIO_PREFIX}screenshot_blueprint remains the way to see exactly what the operator sees.`,
      inputSchema: {
        type: 'object',
        required: ['blueprint'],
        properties: {
          blueprint: text('Blueprint guid to render.'),
          guids: texts('Action guids to frame. Omit to frame the whole blueprint.'),
          select: flag('Also highlight the framed actions in the capture.'),
        },
      },
      async handler(cluster, args) {
        if (!isText(args.blueprint)) {
          throw new Error('blueprint is required: pass the guid of the blueprint to render')
        }
        const { guids, target, select } = frameOf(args)
        const shot = await offscreen.render({ cluster, blueprint: args.blueprint, target, select })
        const name = shot.blueprint + (shot.title && ` (${shot.title})`)
        const source = `rendered offscreen from the desktop cache (${shot.actions} actions)`
        const framed = guids.length ? `, framed on ${guids.length} action(s)` : ''
        const size = `captured at ${shot.width}x${shot.height}`
        return answer(`Blueprint ${name} on ${cluster}, ${source}, ${size}${framed}.`, shot)
      },
    })
  }
  const find = (name: unknown): StudioTool | undefined => tools.find((tool) => tool.name === name)

  return {
    list: (): ToolDefinition[] =>
      tools.map(({ name, description, inputSchema }) => ({ name, description, inputSchema })),
    has: (name: unknown): boolean => find(name) !== undefined,
    async call(cluster: string, name: string, args?: unknown): Promise<ToolResult> {
      const tool = find(name)
      if (!tool) throw new Error(`unknown studio tool: ${name}`)
      const given = fieldsOf(args)
      const unknown = unknownArgument(name, given, Object.keys(tool.inputSchema.properties))
      if (unknown !== null) throw new Error(unknown)
      log.info('studio tool', name, 'for', cluster)
      return tool.handler(cluster, given)
    },
  }
}

/** All tools, the cluster's first. Where both have a tool of the same name, the cluster's counts. */
export function mergeTools(agentTools: unknown, studioTools: Pick<StudioTools, 'list'> | undefined): ToolDefinition[] {
  const own: ToolDefinition[] = Array.isArray(agentTools) ? agentTools : []
  const taken = new Set(own.map(({ name }) => name))
  return [...own, ...(studioTools?.list() ?? []).filter(({ name }) => !taken.has(name))]
}

const text = (description: string) => ({ type: 'string', description })
const texts = (description: string) => ({ type: 'array', items: { type: 'string' }, description })
const flag = (description: string) => ({ type: 'boolean', description })

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** The blocks that the picture is about. */
function frameOf({ guids: given, select }: Arguments) {
  const guids = Array.isArray(given) ? given.filter(isText) : []
  return { guids, target: guids.length ? { guids } : null, select: select === true && guids.length > 0 }
}

/** A model that is handed a bare picture can't tell which blueprint it shows. */
const answer = (words: string, { data, mimeType }: Picture): ToolResult => ({
  content: [
    { type: 'text', text: words },
    { type: 'image', data, mimeType },
  ],
})
