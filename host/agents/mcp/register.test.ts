/*
 * Drives the page-facing handlers for agent access through a bridge, with a surface, clipboard and
 * question box that live in memory. Each test builds its own set with setUp, asks as a page would,
 * and settles an open question by taking its resolver from the queue and passing a button index.
 * The checks look at which requests put up a question, what the surface holds afterwards, and what
 * the page, the clipboard and the log get to see.
 */
import { AGENT_ACCESS_OFF } from '#libs/bridge'
import type { BoxOptions } from '#runtime/types'
import { expect, test, vi } from 'vitest'
import { openBridge, recordingLog } from '../../lib/test-tools'
import { registerAgentAccess } from './register'

function setUp() {
  // Changes replace the whole object, so a status that was handed out earlier keeps its old
  // values.
  let status = { ...AGENT_ACCESS_OFF, auditPath: '/log' }
  const boxes: BoxOptions[] = []
  const answers: ((button: number) => void)[] = []
  const surface = {
    status: () => status,
    // The assignment yields the new object, which is truthy, so these changes all report success.
    enable: async () => Boolean((status = { ...status, enabled: true })),
    disable: async () => Boolean((status = { ...status, enabled: false })),
    allowCluster: (host: unknown) => Boolean((status = { ...status, clusters: [String(host)] })),
    denyCluster: () => Boolean((status = { ...status, clusters: [] })),
    clientConfig: (host: string) => (status.clusters.includes(host) ? 'Bearer secret' : null),
    rotateToken: vi.fn(() => true),
  }
  const clipboard = { writeText: vi.fn(async () => {}) }
  const opened: string[] = []
  const log = recordingLog()
  const { bridge, ask } = openBridge()
  registerAgentAccess(bridge, {
    surface,
    workspace: {
      ensure: (host) =>
        host === 'full.test' ? { path: '/w', created: false, error: 'full' } : { path: '/w', created: true },
    },
    clipboard,
    confirm: (box) => {
      boxes.push(box)
      // Stays pending until a test calls the resolver, which leaves room for a second request
      // while the question is open.
      return new Promise((resolve) => answers.push(resolve))
    },
    openPath: (path) => void opened.push(path),
    openAudit: () => false,
    log,
  })
  return { bridge, ask, boxes, answers, surface, clipboard, opened, log }
}

test('who lets more in is asked, one question at a time; to close a door asks nothing', async () => {
  const { ask, boxes, answers, surface } = setUp()
  const first = ask('agentsSetShared', 'a.test', true)
  // The share question is still open, so both requests count as cancelled without a box of their
  // own.
  expect(await ask('agentsSetEnabled', true)).toMatchObject({ enabled: false })
  expect(await ask('agentsRotateToken')).toBe(false)
  expect(boxes).toMatchObject([{ message: 'Share a.test with agent tools on this machine?', cancelId: 0 }])
  answers.shift()!(1)
  expect(await first).toMatchObject({ clusters: ['a.test'] })

  const second = ask('agentsSetEnabled', true)
  // Nothing is awaited since the request, so its resolver must already be in the queue here.
  // Button 0 is Cancel.
  answers.shift()!(0)
  expect(await second).toMatchObject({ enabled: false })
  const third = ask('agentsRotateToken')
  answers.shift()!(1)
  expect([await third, surface.rotateToken.mock.calls.length]).toEqual([true, 1])

  // Only the value true opens. The text 'true' and the number 1 take the closing branch, so a.test
  // is withdrawn and the boxes stay at three.
  expect(await ask('agentsSetShared', 'a.test', 'true')).toMatchObject({ clusters: [] })
  expect(await ask('agentsSetEnabled', 1)).toMatchObject({ enabled: false })
  expect(boxes).toHaveLength(3)
})

test('a page of somebody else than the saved user closes the door to a cluster, and does not open it', async () => {
  const { bridge, ask, answers, surface } = setUp()
  const sharing = ask('agentsSetShared', 'a.test', true)
  // The user changes while the question is open. The handler compares users after the answer, so
  // the yes comes too late.
  bridge.identifyBy(() => false)
  answers.shift()!(1)
  await expect(sharing).rejects.toThrow('somebody else')
  expect(surface.status().clusters).toEqual([])
  // Shares directly on the surface, without a question, so that there is something to close.
  surface.allowCluster('a.test')
  expect(await ask('agentsSetShared', 'a.test', false)).toMatchObject({ clusters: [] })
})

test('the token reaches the clipboard, and neither the page nor the log', async () => {
  const { ask, surface, clipboard, log } = setUp()
  expect(await ask('agentsCopyConfig', 'a.test')).toBe(false)
  surface.allowCluster('a.test')
  expect(await ask('agentsCopyConfig', 'a.test')).toBe(true)
  expect(clipboard.writeText.mock.calls).toEqual([['Bearer secret']])
  expect(log.lines.join()).not.toContain('secret')
})

test('a workspace that could not be written is told, not opened', async () => {
  const { ask, opened } = setUp()
  // A path comes back in this case too, so it is the error that must keep the folder from being
  // opened.
  expect(await ask('agentsOpenWorkspace', 'full.test')).toMatchObject({ error: 'full' })
  expect(await ask('agentsOpenWorkspace', 'a.test')).toEqual({ path: '/w', created: true })
  expect(opened).toEqual(['/w'])
})
