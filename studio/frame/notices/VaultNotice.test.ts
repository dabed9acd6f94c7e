// @vitest-environment happy-dom
import { SessionStore } from '#core/session/session-store'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp } from 'vue'
import VaultNotice from './VaultNotice.vue'

test.each([
  [true, 'Unlocking the keyring', 'Installing a keyring'],
  [undefined, 'Installing a keyring', 'Unlocking the keyring'],
])('advises what helps with the keyring that is there (locked: %s)', async (isLocked, advice, other) => {
  const status = { available: true, backend: 'basic_text', encrypted: false, backing: 'vault', isLocked } as const
  vi.spyOn(SessionStore, 'status').mockResolvedValue(status)
  const place = document.createElement('div')
  const app = createApp(VaultNotice)
  app.mount(place)
  onTestFinished(() => app.unmount())
  await vi.waitFor(() => expect(place.textContent).toContain(advice))
  expect(place.textContent).not.toContain(other)
})
