import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AgentWorkspace } from '#libs/records'
import { createFakeRuntime } from '../../lib/runtime-fake'
import { recordingLog, temporaryFolder } from '../../lib/test-tools'
import { createShow } from './show'

function setUp() {
  const { runtime, boxes, opened } = createFakeRuntime()
  const folder = temporaryFolder()
  const auditPath = join(folder, 'log')
  let made: AgentWorkspace | null = null
  const workspace = { ensure: () => made }
  const { dialogs, shell } = runtime
  const show = createShow({ dialogs, shell, workspace, auditPath, log: recordingLog() })
  const open = async (next: AgentWorkspace | null) => {
    made = next
    await show.openWorkspace('a.test')
    return [boxes.splice(0).map(({ title }) => title), opened.splice(0)]
  }
  return { show, open, boxes, opened, shell, folder, auditPath }
}

test('a workspace is explained once, and one that could not be written is not opened', async () => {
  const { open } = setUp()
  expect(await open({ path: '/w', created: true })).toEqual([['Agent workspace ready'], ['/w']])
  expect(await open({ path: '/w', created: false })).toEqual([[], ['/w']])
  expect(await open({ path: '/w', created: false, error: 'full' })).toEqual([['Could not prepare the workspace'], []])
  expect(await open(null)).toEqual([[], []])
})

test('the activity log opens, or its folder, or a word that there is none yet', async () => {
  const { show, boxes, opened, shell, folder, auditPath } = setUp()
  expect(show.openAudit()).toBe(false)
  await show.showAudit()
  expect([boxes.map(({ title }) => title), opened]).toEqual([['Agent activity'], []])
  writeFileSync(auditPath, '')
  await show.showAudit()
  const { openPath } = shell
  shell.openPath = async (path) => {
    if (path === auditPath) throw new Error('no program for it')
    return openPath(path)
  }
  await show.showAudit()
  expect(opened).toEqual([auditPath, folder])
})
