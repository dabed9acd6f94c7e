import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { recordingLog } from '../../lib/test-tools'
import { createRequestHandler } from './http'
import { ownProgramsOnly } from './own-program'

test('a client hears that it is waited for while a tool asks the operator', async () => {
  let answer = (_text: string) => {}
  const server = ownProgramsOnly(
    createServer(
      createRequestHandler({
        handle: () => new Promise((resolve) => (answer = (result) => resolve({ jsonrpc: '2.0', id: 1, result }))),
        authenticate: () => ({ subject: null }),
        portFor: () => port,
        signOfLifeMs: 10,
        log: recordingLog(),
      }),
    ),
  )
  onTestFinished(() => void server.close())
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const headers = { 'content-type': 'application/json' }
  // Resolves with the headers, before there is an answer.
  const response = await fetch(`http://127.0.0.1:${port}/`, { method: 'POST', headers, body: '{}' })
  answer('yes')
  expect([response.status, await response.json()]).toEqual([200, { jsonrpc: '2.0', id: 1, result: 'yes' }])
})
