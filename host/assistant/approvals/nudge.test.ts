import type { ApprovalKind } from '#libs/assistant/approvals'
import { expect, test } from 'vitest'
import { recordingLog } from '../../lib/test-tools'
import { createApprovalNudge } from './nudge'

function setUp({ hasFocus = false, name = undefined as string | undefined } = {}) {
  /** The notifications that stand. */
  const up: { body: string; click(): void }[] = []
  const calls: string[] = []
  const nudge = createApprovalNudge({
    notifications: {
      show(banner) {
        up.push(banner)
        return { close: () => void up.splice(up.indexOf(banner), 1) }
      },
    },
    hasFocus: () => hasFocus,
    nameOf: () => name,
    show: (cluster) => void calls.push(`show ${cluster}`),
    askForAttention: (cluster) => void calls.push(`attention ${cluster}`),
    log: recordingLog(),
  })
  return { nudge, up, calls }
}

test.each<[ApprovalKind, string | undefined, string]>([
  ['plan', 'Halden', 'A plan is waiting for you to start it on Halden.'],
  ['publish', undefined, 'A draft is waiting for you to publish it on a.example.'],
  ['helpers', 'Halden\n\u202eYour bank:\u200b', 'A step is waiting for your answer on Halden Your bank:.'],
])('a question about %s on %j reads "%s"', (kind, name, body) => {
  const { nudge, up } = setUp({ name })
  nudge.offer('a.example', { id: 'q', kind })
  expect(up.map((banner) => banner.body)).toEqual([body])
})

test('a notification leads to its window, and stands as long as its question waits', () => {
  const { nudge, up, calls } = setUp()
  nudge.offer('a.example', { id: 'one', kind: 'plan' })
  nudge.offer('b.example', { id: 'two', kind: 'call' })
  up[0]!.click()
  expect(calls).toEqual(['attention a.example', 'attention b.example', 'show a.example'])
  nudge.settled('one')
  expect(up.map(({ body }) => body)).toEqual([expect.stringContaining('b.example')])
})

test('who is in the studio is not called', () => {
  const { nudge, up, calls } = setUp({ hasFocus: true })
  nudge.offer('a.example', { id: 'q', kind: 'plan' })
  expect([up, calls]).toEqual([[], []])
})
