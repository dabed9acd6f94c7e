import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import type { UpdateElsewhere } from './elsewhere'

type AccessOptions = Pick<Foundation, 'blocks' | 'cluster'> & { updateElsewhere: UpdateElsewhere }

const log = new Logger('BlueprintView')

/** Updates callers on other blueprints when a function becomes public or private, since each of them shows it. */
export const createAccessNews = ({ blocks, cluster, updateElsewhere }: AccessOptions) =>
  async function tellCallersElsewhere({ _meta, is_public }: ActionRecord): Promise<void> {
    const calls = (field: string) => ({ term: { [`${field}._meta.guid.keyword`]: { value: _meta.guid } } })
    const type = { term: { 'type.keyword': { value: 'function_custom_execute' } } }
    const should = [calls('function'), calls('unsaved.function')]
    const body = { bool: { must: [type, { bool: { should, minimum_should_match: 1 } }] }, scroll: 1 }
    const rows = await cluster.request('POST', 'blueprintactions/search', { body }).catch((error: unknown) => {
      log.warn('searchDebounced: Could not find blueprintactions', messageOf(error))
      return []
    })
    const callers = (Array.isArray(rows) ? rows : []).flatMap((row) => readBlock(row) ?? [])
    for (const {
      _meta: { guid },
    } of callers.filter((caller) => !blocks.records.has(caller._meta.guid)))
      void updateElsewhere({
        guid,
        change(caller) {
          const { function: called } = caller
          const isSame = called?._meta?.guid !== _meta.guid || called.is_public === is_public
          return isSame ? caller : { ...caller, function: { ...called, is_public } }
        },
        refused: 'A block on another blueprint that calls this function could not be updated',
        gone: 'A caller of the function no longer exists',
      })
  }
