import { questions } from '#core/dialogs/question'
import { expect, test, vi } from 'vitest'
import { shallowRef } from 'vue'
import { createBlocks } from '../../ground/blocks'
import type { EditOptions } from '../../edits/drafts/edits'
import { makeFinding } from '../../model/findings'
import { emptyValidationState, joinGroup, setMark, settleWritten } from '../../edits/drafts/validation-state'
import type { ActionRecord } from '../../model/records'
import { block, wire } from '../../ground/test-blocks'
import { createPreview } from './preview'

const old = (path: string) => makeFinding({ grade: 'error', source: 'shape', code: 'unknown_field', path })

/** Puts these blocks onto the canvas. The cluster answers from `stored`. */
function setUp(...records: ActionRecord[]) {
  const blocks = createBlocks()
  blocks.put(records)
  const stored: Record<string, ActionRecord | string> = {}
  const validation = emptyValidationState()
  const steps: string[] = []
  const notices: string[] = []
  const unsent = { isLost: false }
  const history = { resettingActions: shallowRef(false) }
  const scheduleValidationCheck = vi.fn()
  const previews = createPreview({
    blocks,
    scheduleValidationCheck,
    notify: ({ title }) => void notices.push(title!),
    types: { loadTypesFromCache: async () => {} } as never,
    context: { block: (guid) => blocks.records.get(guid), typeName: () => null },
    isAllowed: () => true,
    history,
    drafts: {
      validation,
      areTextsKept: () => true,
      drain: () => (history.resettingActions.value ? new Promise(() => {}) : Promise.resolve(true)),
      giveUpRefused() {},
      hasSessionEnded: () => false,
      isLosing: () => unsent.isLost,
      sendBulkUpdate: async () => {},
      isOnItsWay: () => false,
      async readCoreVersion(guid) {
        const answer = stored[guid] ?? 'DOCUMENT_NOT_FOUND'
        if (typeof answer === 'string') throw Object.assign(new Error(answer), { error: answer })
        return answer
      },
      showCoreVersions(versions) {
        blocks.put(versions)
        settleWritten(validation, versions, [])
      },
      updateActions(changed, { description = '' }: EditOptions = {}) {
        blocks.put(changed)
        steps.push(description)
        return true
      },
    },
  })
  const find = (guid: string, ...paths: string[]) =>
    setMark(
      validation,
      guid,
      'amber',
      paths.map((path) => makeFinding({ ...old(path), guid })),
    )
  const hold = (...guids: string[]) => {
    for (const guid of guids) {
      validation.held.add(guid)
      setMark(validation, guid, 'red', [old('type')])
    }
    joinGroup(validation, guids)
  }
  return {
    ...previews,
    blocks,
    stored,
    history,
    unsent,
    validation,
    steps,
    notices,
    scheduleValidationCheck,
    find,
    hold,
  }
}

test('repairs of several blocks are one step, and checked again', async () => {
  const editor = setUp(block('a', { old: 1, label: 'A' }), block('b', { old: 1 }), block('c', { label: 'C' }))
  const { preview, find, blocks } = editor
  find('a', 'old')
  await editor.openValidationPreview(null, 'fix-all')
  expect(preview.value?.title).toBe('Fix “A”')
  find('b', 'old')
  await editor.openValidationPreview(null, 'fix-all')
  expect(preview.value?.title).toBe('Fix 2 blocks')
  await editor.applyValidationPreview()
  expect([preview.value, editor.steps]).toEqual([null, ['Fix 2 blocks']])
  expect([...blocks.records.values()].some((record) => 'old' in record)).toBe(false)
  expect(editor.scheduleValidationCheck).toHaveBeenCalledWith(['a', 'b'], 300)
})

test('a repair that would be another by now is shown again instead of made', async () => {
  const { preview, find, blocks, steps, ...editor } = setUp(block('a', { old: 1, label: 'A' }))
  find('a', 'old')
  await editor.openValidationPreview('a')
  blocks.put([block('a', { old: 1, label: 'B' })])
  await editor.applyValidationPreview()
  expect([preview.value?.title, steps]).toEqual(['Fix “B”', []])
  await editor.applyValidationPreview()
  expect([blocks.records.get('a'), steps]).toEqual([block('a', { label: 'B' }), ['Fix B']])
})

test.each([
  ['is there after all', block('gone'), 'exists after all', 1],
  ['can not be asked for', 'INTERNAL_ERROR', 'could not be checked', 1],
  ['is gone', 'NOT_FOUND', undefined, 0],
])('a wire goes only when the block at its other end %s', async (_, answer, notice, left) => {
  const { blocks, stored, validation, notices, ...editor } = setUp(block('a', { out_pins: [wire('gone', 'o', 'i')] }))
  const dangling = { code: 'dangling_action_guid', guid: 'a', pin: 'out_pins', target: 'gone' }
  setMark(validation, 'a', 'amber', [makeFinding({ grade: 'error', source: 'graph', ...dangling })])
  stored.gone = answer
  await editor.openValidationPreview('a')
  await editor.applyValidationPreview()
  expect([blocks.records.get('a')!.out_pins.length, editor.preview.value]).toEqual([left, null])
  expect(notices[0]).toEqual(notice && expect.stringContaining(notice))
})

test('held blocks are put back together, but for one that has been edited since', async () => {
  const shown = ['a', 'b', 'c'].map((guid) => block(guid, { value: 1 }))
  const { blocks, stored, validation, hold, ...editor } = setUp(...shown)
  hold('a', 'b', 'c')
  await editor.openValidationPreview('b', 'restore')
  expect([editor.preview.value, editor.notices.length]).toEqual([null, 1])
  for (const guid of ['a', 'b', 'c']) stored[guid] = block(guid, { value: 0 })
  await editor.openValidationPreview('b', 'restore')
  expect(editor.preview.value?.title).toBe('Put back 3 blocks')
  blocks.put([block('c', { value: 2 })])
  await editor.applyValidationPreview()
  expect([...blocks.records.values()].map(({ value }) => value)).toEqual([0, 0, 2])
  expect([[...validation.held], [...validation.marks.keys()], editor.steps]).toEqual([['c'], ['c'], []])
})

test('who leaves with refused changes is asked, once and for all', async () => {
  const { preview, mayLeave, hold, ...editor } = setUp(block('a'), block('b'))
  expect(await mayLeave()).toBe(true)
  hold('a', 'b')
  const ask = async (answer: () => unknown) => {
    const left = mayLeave()
    await vi.waitFor(() => expect(preview.value?.title).toBe('2 blocks were not saved'))
    answer()
    return left
  }
  expect(await ask(editor.closeValidationPreview)).toBe(false)
  expect(await ask(editor.applyValidationPreview)).toBe(true)
  expect(await mayLeave()).toBe(true)
})

test('who leaves during a reset does not wait for it', async () => {
  const { history, mayLeave } = setUp()
  history.resettingActions.value = true
  vi.useFakeTimers()
  const left = vi.fn()
  void mayLeave().then(left)
  await vi.advanceTimersByTimeAsync(0)
  vi.useRealTimers()
  expect(left).toHaveBeenCalledWith(true)
})

test('edits that are in this window only are asked about, and nobody is said to have refused them', async () => {
  const { preview, mayLeave, unsent } = setUp(block('a'))
  unsent.isLost = true
  const left = mayLeave()
  await vi.waitFor(() => expect(questions.value[0]?.title).toContain('have not reached the cluster'))
  expect(preview.value).toBe(null)
  questions.value[0]!.answer(false)
  expect(await left).toBe(false)
})
