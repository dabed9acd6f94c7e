import { configureGlobal } from 'fast-check'

// Tests that make up their cases make up the same ones in each run. `CASES=2 npm test` tries others.
configureGlobal({ seed: Number(process.env.CASES ?? 1) })
