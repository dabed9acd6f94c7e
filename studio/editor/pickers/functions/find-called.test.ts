import { expect, it } from 'vitest'
import { findCalled } from './find-called'

it('says in which blueprint a modal stands, also of one that has only a draft', async () => {
  const draft = { type: 'state_flow_modal', event: 'Details' }
  const of = { blueprint_guid: 'shop', blueprint_title: 'Web shop' }
  const stored = (guid: string) => ({ _meta: { guid }, type: draft.type, ...of, unsaved: draft })
  const request = async (method: string) => (method === 'GET' ? stored('own') : [stored('other')]) as never
  const wanted = { text: '', fields: [], must: [], current: 'own' }
  const found = await findCalled(
    { cluster: { request, websocket_id: 'own' }, blocks: { records: new Map() } as never, username: () => 'demo' },
    wanted,
  )
  expect(found).toMatchObject([
    { _meta: { guid: 'own' }, event: 'Details', ...of },
    { _meta: { guid: 'other' }, event: 'Details', ...of },
  ])
})
