// npm run check: format, lint, who may import whom, and types.
import { checkRooms } from './rooms.mjs'
import { installPackages, root, tool } from './setup.mjs'

installPackages()
tool('oxfmt/bin/oxfmt', ['--check', '.'])
tool('oxlint/bin/oxlint', ['--deny-warnings', 'libs', 'runtime', 'host', 'studio', 'packages', 'tests', 'scripts'])
const faults = checkRooms(root)
if (faults.length) {
  console.error(faults.join('\n'))
  process.exit(1)
}
tool('vue-tsc/bin/vue-tsc.js', ['--noEmit', '-p', '.'])
