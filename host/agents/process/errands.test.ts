import { expect, it, vi } from 'vitest'
import { createErrands, runErrands } from './errands'

const origin = 'https://acme.example'

/** Both ends, joined as by the port between the processes. */
function setUp(fetch: typeof globalThis.fetch) {
  const there = runErrands({ origin, fetch, post: (answer) => void here.hear(structuredClone(answer)) })
  const here = createErrands((errand) => void there.hear(structuredClone(errand)))
  return here
}

it('goes nowhere but to the cluster of the process', async () => {
  const fetch = vi.fn<typeof globalThis.fetch>(async () => Response.json({ ok: true }))
  const errands = setUp(fetch)
  const answer = await errands.fetch(`${origin}/api/v1/info`, { redirect: 'follow' })
  expect(await answer.json()).toEqual({ ok: true })
  for (const other of ['https://acme.example.org/', 'http://acme.example/', `${origin}:8000/`, 'file:///etc/passwd'])
    await expect(errands.fetch(other)).rejects.toThrow('not an address of this cluster')
  expect(fetch.mock.calls).toEqual([[`${origin}/api/v1/info`, expect.objectContaining({ redirect: 'manual' })]])
})

it('ends the request that the process has given up', async () => {
  const ended = vi.fn()
  const errands = setUp((_, what) => new Promise(() => what!.signal!.addEventListener('abort', ended)))
  const control = new AbortController()
  const answer = errands.fetch(origin, { signal: control.signal })
  control.abort(new Error('stopped'))
  await expect(answer).rejects.toThrow('stopped')
  expect(ended).toHaveBeenCalledOnce()
})
