import { createBlocks, type SaveOrder } from '../blueprints/blocks'
import { isTombstone, savedOnly } from '../blueprints/drafts'
import type { Block, Blueprint, Draft } from '../blueprints/records'
import type { WrittenBlock } from '../blueprints/validation'
import { ApiError } from '../errors'
import { requirePermission } from '../rights'
import { recordIn, type Call, type Resource } from '../routes'
import { search } from '../search'

const LARGEST_CHECK = 200

/** The blocks of all blueprints and their drafts: how they are read, checked, written, saved and dropped. */
export const blocks: Resource = (cluster) => {
  const { store } = cluster
  const records = store.collection<Block>('blueprintactions')
  const blueprints = store.collection<Blueprint>('blueprints')
  const actions = createBlocks(cluster)

  function one({ params, query }: Call) {
    const block = records.get(params.guid!)
    const shown = query.production === 'true' ? savedOnly(block) : block
    if (!shown || isTombstone(shown)) throw new ApiError('DOCUMENT_NOT_FOUND')
    return shown
  }

  /** All blocks but those of removed blueprints, which stay hidden until their blueprint is restored. */
  function readable(production: boolean) {
    const gone = new Set(
      blueprints
        .all()
        .filter((one) => one._meta.removed > 0)
        .map((one) => one._meta.guid),
    )
    const all = records.all().filter((block) => !gone.has(block.blueprint_guid))
    return production ? all.flatMap((block) => savedOnly(block) ?? []) : all
  }

  const editing =
    <T>(answer: (call: Call) => T) =>
    (call: Call): T => {
      requirePermission(call.user, 'setting_edit_blueprints')
      return answer(call)
    }

  return {
    'POST blueprintactions/search': ({ query, body }) => search(readable(query.production === 'true'), body),
    'GET blueprintactions/:guid': one,
    'POST blueprintactions/get_multiple': (call) => {
      const guids = textsIn(recordIn(call).guids)
      return Object.fromEntries(guids.flatMap((guid) => (actions.find(guid) ? [[guid, actions.find(guid)]] : [])))
    },

    'POST blueprintactions': editing((call) => actions.create(recordIn(call) as Draft, call)),
    'PUT blueprintactions/bulkunsaved': editing((call) => actions.write(blocksIn(call), call)),
    'POST blueprintactions/validate': (call) => {
      const copies = blocksIn(call)
      const reason = `At most ${LARGEST_CHECK} blocks`
      if (copies.length > LARGEST_CHECK) throw new ApiError('INVALID_BODY', { reason })
      return actions.validate(copies)
    },

    // One path, two kinds of guid: that of a block when it is read, that of its blueprint when drafts end.
    'GET blueprintactions/unsaved/:guid': one,
    'POST blueprintactions/unsaved/:guid': (call) => {
      requirePermission(call.user, 'setting_save_blueprints')
      return actions.save(blueprints.get(call.params.guid!)._meta.guid, recordIn(call) as SaveOrder, call)
    },
    'DELETE blueprintactions/unsaved/:guid': editing((call) => {
      const { user, guids, expected_update_hashes } = recordIn(call)
      if (user !== 'me') throw new ApiError('INVALID_BODY', { fields: ['user'] })
      actions.checkDrafts(expected_update_hashes)
      actions.reset(
        blueprints.get(call.params.guid!)._meta.guid,
        call,
        guids === undefined ? undefined : textsIn(guids),
      )
    }),
  }
}

function blocksIn({ body }: Call): (Draft & WrittenBlock)[] {
  const isBlock = (entry: unknown) => typeof (entry as WrittenBlock | null)?._meta?.guid === 'string'
  if (!Array.isArray(body) || !body.every(isBlock)) {
    throw new ApiError('INVALID_BODY', { reason: 'The body must be a list of blocks' })
  }
  return body
}

const textsIn = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : [])
