import { expect, test, vi } from 'vitest'
import { createRowActivity } from './row-activity'

test('activity is asked for once per blueprint, and no more after a failure', async () => {
  const row = (guid: string) => ({ _meta: { guid } })
  const ask = vi.fn(async (_body: object): Promise<unknown> => ({
    blueprints: { a: { total: 1, buckets: [{ count: 1 }, {}] } },
  }))
  const activity = createRowActivity({ ask })
  await activity.loadRowActivity([row('a'), row('b'), row('a'), {}])
  expect(ask).toHaveBeenCalledWith({ blueprint_guids: ['a', 'b'], hours: 48 })
  expect(activity.rowActivityValues(row('a'))).toEqual([1, 0])
  expect(['a', 'b'].map((guid) => activity.rowActivityLabel(row(guid)))).toEqual([
    '1 request in the last 48 hours',
    'No requests in the last 48 hours',
  ])
  ask.mockRejectedValue(new Error('NO'))
  await activity.loadRowActivity([row('b'), row('c')])
  await activity.loadRowActivity([row('d')])
  expect(ask).toHaveBeenCalledTimes(2)
})
