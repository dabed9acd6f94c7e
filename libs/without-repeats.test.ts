import { expect, test, vi } from 'vitest'
import { withoutRepeats } from './without-repeats'

test('the same is asked again only after an answer, also after one that failed', async () => {
  const answers: (() => void)[] = []
  const ask = vi.fn<(wanted: { host: string }) => Promise<void>>(
    () => new Promise((_, refuse) => answers.push(() => refuse(new Error()))),
  )
  const open = withoutRepeats(ask)
  const first = open({ host: 'a' })
  for (const host of ['a', 'a', 'b']) void open({ host }).catch(() => {})
  expect(ask.mock.calls.flat()).toEqual([{ host: 'a' }, { host: 'b' }])
  answers[0]!()
  await expect(first).rejects.toThrow()
  void open({ host: 'a' })
  expect(ask).toHaveBeenCalledTimes(3)
})
