// npm run soak -- <minutes> <seed> [stay]: random work of three people on one blueprint. With 0 minutes it is one
// session, with "stay" no page is loaded again or crashes.
// npm run soak -- simulated <sessions> <seed>: the same without a browser, several sessions in a second.
import { buildStale, findBrowser, installPackages, tool } from './setup.mjs'

const given = process.argv.slice(2)
const isSimulated = given[0] === 'simulated'
if (isSimulated) given.shift()
const [length = isSimulated ? '100' : '10', seed = String(Date.now() % 100_000), pages = ''] = given
installPackages()
if (!isSimulated) {
  findBrowser()
  await buildStale('page')
}
Object.assign(process.env, { NODE_ENV: 'test', SOAK_LENGTH: length, SOAK_SEED: seed, SOAK_PAGES: pages })
tool('vitest/vitest.mjs', ['run', '--project=soak', isSimulated ? 'simulated-windows' : 'three-windows'])
