// Hides the arguments before the other imports take their time.
import '#runtime/desktop/hide-arguments'
import { homedir } from 'node:os'
import { startHost } from './start'

const { platform, env } = process
await startHost({ platform, env, home: homedir() })
