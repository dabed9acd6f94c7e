import { needed, records } from '../arguments'
import { Refusal } from '../refusals'
import { answerOf, defineTool } from '../tool'

const MOST = 20

export const readBatch = defineTool({
  name: 'read_batch',
  description: `Runs up to ${MOST} reading tools in one go and answers their results in the same order. No tool that writes, tests or touches files.`,
  args: { calls: needed(records('Each {"tool": its name, "args": its arguments}.')) },
  async run({ calls }, { tools, signal }) {
    if (calls.length > MOST) throw new Refusal(`A batch takes at most ${MOST} calls.`)
    const results = calls.map(async ({ tool, args }) => {
      const readable = tools().filter(({ name, reads }) => reads && name !== 'read_batch')
      if (!readable.some(({ name }) => name === tool)) {
        return { ok: false, error: `${String(tool).slice(0, 200)} cannot be part of a batch.` }
      }
      return answerOf(readable, tool, args, signal)
    })
    return { results: await Promise.all(results) }
  },
})
