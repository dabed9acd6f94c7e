// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { expect, test, vi } from 'vitest'
import { locked, stubLocks } from '../../editor/ground/test-locks'
import { eventhub } from '#core/events/eventhub'
import { Auth } from '#core/session/auth'
import { createKeptTexts } from '#core/session/kept-texts'
import { tellOfLeftTexts } from './left-texts'
import type { NotificationRequest } from '#core/notices/toasts'

test('the notice of a text on another page goes when the operator is there', async () => {
  stubLocks()
  Auth.user = { username: 'me' }
  const texts = createKeptTexts({ host: '', user: 'me', username: 'me', page: () => '/c.example/users/create' })
  texts.keep('form', () => 'typed')
  await texts.close()
  locked.clear()

  const [opened, closed] = [vi.fn<(request: NotificationRequest) => void>(), vi.fn()]
  eventhub.on('notifications:open', opened)
  eventhub.on('notifications:close', closed)
  const push = vi.fn().mockResolvedValueOnce(new Error('The operator stays')).mockResolvedValueOnce(undefined)
  await tellOfLeftTexts({ push })
  const { id, click } = opened.mock.calls[0]![0]
  await click?.(new MouseEvent('click'))
  expect(push).toHaveBeenCalledWith('/c.example/users/create')
  expect(closed).not.toHaveBeenCalled()
  await click?.(new MouseEvent('click'))
  expect(closed).toHaveBeenCalledWith({ id })
})
