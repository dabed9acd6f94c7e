import { ApiError } from '../errors'
import { requirePermission } from '../rights'
import { recordIn, type Resource } from '../routes'

interface BlockCode {
  block_guid: string
  code: string
  language: string
  name: string
}

/** The code of blocks that carry one, kept beside them. */
export const codeEditor: Resource = ({ store }) => {
  const records = store.collection<BlockCode>('block_codes')
  const codeOf = (guid?: string) => records.all().find(({ block_guid }) => block_guid === guid)
  const path = '_system/codeeditor/:guid'

  return {
    [`GET ${path}`]({ params }) {
      const found = codeOf(params.guid)
      if (!found) throw new ApiError('DOCUMENT_NOT_FOUND')
      const { code, language, name, _meta } = found
      return { code, language, name, document_guid: _meta.guid }
    },
    [`POST ${path}`](call) {
      requirePermission(call.user, 'setting_edit_blueprints')
      const { code, language = 'javascript', name = 'code' } = recordIn(call) as Partial<BlockCode>
      if (typeof code !== 'string') throw new ApiError('INVALID_BODY', { fields: ['code'] })
      const before = codeOf(call.params.guid)
      const after = { block_guid: call.params.guid!, code, language, name }
      if (before) records.replace(before._meta.guid, after)
      else records.create(after)
      return {}
    },
  }
}
