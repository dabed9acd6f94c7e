// @vitest-environment happy-dom

import { expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { usePicker } from './use-picker'

/** A picker whose searches end when a test says so. */
function open() {
  const searches: { text: string; show(...rows: string[]): void; end(...rows: string[]): void; fail(): void }[] = []
  const choose = vi.fn()
  const scope = effectScope()
  const picker = scope.run(() =>
    usePicker<string>({
      search: (text, show) =>
        new Promise<void>((resolve, fail) =>
          searches.push({
            text,
            fail,
            show: (...rows) => void show(rows),
            end(...rows) {
              show(rows)
              resolve()
            },
          }),
        ),
      choose,
      keyOf: (row) => row,
      isMeant: (row) => row !== 'doubtful',
      pause: 0,
    }),
  )!
  const type = (text: string) => {
    picker.text.value = text
    picker.typed()
  }
  const press = (key: string) => {
    picker.keydown(new KeyboardEvent('keydown', { key }))
    return new Promise((resolve) => setTimeout(resolve))
  }
  return { picker, searches, choose, type, press, close: () => scope.stop() }
}

it('drops an answer that comes after the text has changed', () => {
  const { picker, searches, type } = open()
  type('a')
  type('ab')
  searches[1]!.end('right')
  searches[0]!.end('late')
  expect(picker.rows.value).toEqual(['right'])
})

it('takes the first row of the search that Enter interrupted, once', async () => {
  const { searches, choose, type, press } = open()
  type('a')
  searches[0]!.end('old')
  type('ab')
  await press('Enter')
  await press('Enter')
  expect(choose).not.toHaveBeenCalled()
  searches[1]!.end('new', 'other')
  await vi.waitFor(() => expect(choose.mock.calls).toEqual([['new', '']]))
})

it('keeps what is typed after Enter for what comes next, however slow the search is', async () => {
  const { searches, choose, type, press } = open()
  type('tot')
  await press('Enter')
  type('totci')
  expect(searches).toHaveLength(1)
  searches[0]!.end('total')
  await vi.waitFor(() => expect(choose.mock.calls).toEqual([['total', 'ci']]))
})

it('asks again on Enter after a failed search, and chooses nothing unseen', async () => {
  const { searches, choose, type, press } = open()
  type('a')
  searches[0]!.fail()
  await press('')
  await press('Enter')
  searches[1]!.end('found')
  await press('')
  expect(choose).not.toHaveBeenCalled()
  await press('Enter')
  expect(choose).toHaveBeenCalledOnce()
})

it('chooses nothing any more after it was closed', async () => {
  const { searches, choose, type, press, close } = open()
  type('a')
  await press('Enter')
  close()
  searches[0]!.end('late')
  await new Promise((resolve) => setTimeout(resolve))
  expect(choose).not.toHaveBeenCalled()
})

it('marks the row that Enter takes as soon as no better one can come', async () => {
  const { picker, searches, choose, type, press } = open()
  type('a')
  searches[0]!.show('at hand')
  expect([picker.rows.value, picker.list.marked]).toEqual([['at hand'], undefined])
  searches[0]!.end('best', 'at hand')
  await vi.waitFor(() => expect(picker.list.marked).toBe('best'))
  await press('Enter')
  expect(choose).toHaveBeenCalledWith('best', '')
  type('ab')
  expect(picker.list.marked).toBeUndefined()
})

it('takes a doubtful row only once it has been seen', async () => {
  const { picker, searches, choose, type, press } = open()
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1000)
  type('a')
  await press('Enter')
  searches[0]!.end('doubtful')
  await vi.waitFor(() => expect(picker.list.marked).toBe('doubtful'))
  await press('Enter')
  expect([choose.mock.calls, picker.isPicking.value]).toEqual([[], false])
  clock.mockReturnValue(2000)
  await press('Enter')
  expect(choose).toHaveBeenCalledWith('doubtful', '')
})
