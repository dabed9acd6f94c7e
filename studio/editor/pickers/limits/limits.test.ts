import { expect, it } from 'vitest'
import { block } from '../../ground/test-blocks'
import { checkLimit, LIMITS, limitTypes, readLimit } from './limits'

const rate = { enable_rate_limit: true, rate_limit_type: 'url', rate_limit_max_requests: '1', rate_limit_timeframe: 1 }
const wait = { enable_throttle: true, throttle_type: 'url' }

it.each<[popup: string, form: object, wrong: string[] | null]>([
  ['rate_limit', rate, null],
  [
    'rate_limit',
    { ...rate, rate_limit_max_requests: 0, rate_limit_timeframe: '' },
    ['rate_limit_max_requests', 'rate_limit_timeframe'],
  ],
  ['rate_limit', { ...rate, rate_limit_type: 'custom' }, ['rate_limit_type', 'rate_limit_custom_key']],
  ['rate_limit', { ...rate, rate_limit_type: undefined }, ['rate_limit_type']],
  ['throttle', { ...wait, throttle_timeout: -1 }, null],
  ['throttle', { ...wait, throttle_timeout: 30 }, null],
  ['throttle', { ...wait, throttle_timeout: 31 }, ['throttle_timeout']],
  ['throttle', wait, ['throttle_timeout']],
])('%s with %o: wrong is %j', (popup, form, wrong) => {
  const checked = checkLimit(LIMITS[popup]!, form as never)
  expect('wrong' in checked ? checked.wrong : null).toEqual(wrong)
})

it('a guard that is switched off leaves nothing behind', () => {
  const form = { ...readLimit(LIMITS.rate_limit!, block('a', rate)), enable_rate_limit: false }
  const checked = checkLimit(LIMITS.rate_limit!, form)
  expect(
    Object.values('fields' in checked ? checked.fields : { left: 1 }).filter((value) => value !== undefined),
  ).toEqual([])
})

it('shows the address of the block as the example', () => {
  const types = limitTypes({ ...block('a', { event: 'users/:id' }), type: 'on_startup_register_uri_get' })
  expect(types.method_url).toBe('Method + Url (e.g. GET /users/var-id)')
})
