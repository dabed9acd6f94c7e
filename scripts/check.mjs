// npm run check: types, lint and who may import whom.
import { checkRooms } from './rooms.mjs'
import { installPackages, root, tool } from './setup.mjs'

installPackages()
tool('oxlint/bin/oxlint', ['--deny-warnings', 'libs', 'runtime', 'host', 'studio', 'packages', 'tests', 'scripts'])
const faults = checkRooms(root)
if (faults.length) {
  console.error(faults.join('\n'))
  process.exit(1)
}
tool('vue-tsc/bin/vue-tsc.js', ['--noEmit', '-p', '.'])
