// npm run soak -- <minutes> <seed> [stay]: random work of three people on one blueprint. With 0 minutes it is one
// session, with "stay" no page is loaded again or crashes.
import { buildStale, findBrowser, installPackages, tool } from './setup.mjs'

const [minutes = '10', seed = String(Date.now() % 100_000), pages = ''] = process.argv.slice(2)
installPackages()
findBrowser()
await buildStale('page')
Object.assign(process.env, { NODE_ENV: 'test', SOAK_MINUTES: minutes, SOAK_SEED: seed, SOAK_PAGES: pages })
tool('vitest/vitest.mjs', ['run', '--project=soak'])
