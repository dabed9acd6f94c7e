// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { createSimulation } from './simulation'

it('three simulated people at random work lose nothing without a word', async () => {
  // With a length of 5 and a first seed of 10, seeds 10 to 14 run.
  const [count, first] = [Number(process.env.SOAK_LENGTH), Number(process.env.SOAK_SEED)]
  const session = await createSimulation()
  let bad = 0
  for (let seed = first; seed < first + count; seed++) {
    // A session that throws becomes a finding of its own, so the remaining seeds still run and the
    // count includes it.
    const found = await session(seed, true).catch((error: unknown) => [`Seed ${seed} ended early: ${error}`])
    if (!found.length) continue
    console.log(`${found.join('\n\n')}\n`)
    bad++
  }
  console.log(`${bad} of ${count} sessions with findings`)
  expect(bad).toBe(0)
})
