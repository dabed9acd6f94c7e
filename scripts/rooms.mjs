// Who may import whom. A room sees only the rooms named beside it (and itself).
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'

const ROOMS = [
  ['libs', []],
  ['runtime', ['libs']],
  ['host', ['libs', 'runtime/types']],
  ['studio/core', ['libs']],
  ['studio/components', ['libs', 'studio/core']],
  ['studio/editor', ['libs', 'studio/core', 'studio/components']],
  ['studio/assistant', ['libs', 'studio/core', 'studio/components']],
  ['studio/admin', ['libs', 'studio/core', 'studio/components']],
  ['studio', ['libs']],
  ['packages/dev-cluster', ['libs/records']],
  ['packages/kelm-core-ai', ['libs/records']],
]
// The composition roots know everything that they put together; tests and scripts may look anywhere.
const FREE = ['host/main.ts', 'studio/main.ts', 'studio/pages.ts']
const ALIASES = { '#libs': 'libs', '#runtime': 'runtime', '#core': 'studio/core', '#components': 'studio/components' }

const IMPORT = /(?:\bfrom\s*|\bimport\s*\(?\s*)(['"])([^'"\n]+)\1/g
const inside = (path, room) => path === room || path.startsWith(`${room}/`)

export function checkRooms(root) {
  const faults = []
  for (const top of ['libs', 'runtime', 'host', 'studio', 'packages']) {
    for (const entry of readdirSync(join(root, top), { recursive: true, withFileTypes: true })) {
      if (!entry.isFile() || !/\.(ts|vue)$/.test(entry.name) || entry.name.endsWith('.test.ts')) continue
      const file = relative(root, join(entry.parentPath, entry.name)).replaceAll(sep, '/')
      if (FREE.includes(file)) continue
      const [room, allowed] = ROOMS.find(([name]) => inside(file, name)) ?? [null, []]
      for (const [, , target] of readFileSync(join(root, file), 'utf8').matchAll(IMPORT)) {
        const path = projectPath(file, target)
        if (path && !inside(path, room) && !allowed.some((name) => inside(path, name)))
          faults.push(`${file} imports ${target}: ${room} may not know ${dirname(path)}`)
      }
    }
  }
  return faults
}

function projectPath(file, target) {
  if (target.startsWith('.')) return join(dirname(file), target).replaceAll(sep, '/')
  const [alias, ...rest] = target.split('/')
  return ALIASES[alias] ? [ALIASES[alias], ...rest].join('/') : null
}
