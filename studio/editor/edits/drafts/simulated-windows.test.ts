// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createSimulation } from '../../../../tests/soak/simulation'

test('three people at random work on one blueprint lose nothing without a word', { timeout: 120_000 }, async () => {
  const session = await createSimulation()
  for (let seed = 1; seed <= 60; seed++) expect(await session(seed, false)).toEqual([])
})
