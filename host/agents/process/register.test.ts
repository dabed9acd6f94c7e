import { expect, it, vi } from 'vitest'
import { openBridge } from '../../lib/test-tools'
import { createDrivingTracker } from './driving'
import { registerAgent } from './register'
import type { AgentHost } from './types'

it('marks the cluster while an agent is at work, from before the call until some time after the last', async () => {
  vi.useFakeTimers()
  const said: unknown[] = []
  const driving = createDrivingTracker({ broadcast: (host, { active, tool }) => said.push([host, active, tool]) })
  const { bridge, ask } = openBridge()
  const callTool = vi.fn(async () => void said.push('runs'))
  registerAgent(bridge, { callTool } as unknown as AgentHost, driving)

  await ask('agentCall', 'a.example', 'get_flow')
  expect(callTool).toHaveBeenCalledWith('a.example', 'get_flow', {}, { surface: 'renderer' })
  vi.advanceTimersByTime(10_000)
  driving.toolCalled('A.example', 'x'.repeat(500))
  driving.toolCalled('b.example', undefined)
  driving.toolCalled('', 'get_flow')
  vi.advanceTimersByTime(14_999)
  expect(said).toEqual([
    ['a.example', true, 'get_flow'],
    'runs',
    ['a.example', true, 'x'.repeat(200)],
    ['b.example', true, ''],
  ])
  expect(driving.isDriving('A.example')).toBe(true)
  vi.advanceTimersByTime(1)
  expect(said.slice(4)).toEqual([
    ['a.example', false, null],
    ['b.example', false, null],
  ])
  driving.toolCalled('a.example', 'get_flow')
  driving.stopAll()
  vi.advanceTimersByTime(60_000)
  expect(said).toHaveLength(7)
})
