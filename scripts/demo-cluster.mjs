import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { fail, root } from './setup.mjs'

const answers = () =>
  fetch('http://localhost:8000/api/v1/info').then(
    (reply) => reply.ok,
    () => false,
  )

/** Starts the demo cluster, which ends with this process, or takes the one that runs already. */
export async function startCluster() {
  if (await answers()) return
  const cluster = spawn(
    process.execPath,
    [join(root, 'build/cluster.js'), '--keep', join(root, '.demo/cluster.json')],
    {
      stdio: 'inherit',
    },
  )
  let ended = false
  cluster.on('exit', () => (ended = true))
  // On "exit" and not on signals: the server of the pages handles those itself.
  process.on('exit', () => cluster.kill())
  while (!(await answers())) {
    if (ended) fail('The demo cluster could not start: is port 8000 taken by another program?')
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
}
