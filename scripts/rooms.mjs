// Who may import whom. A room sees only the rooms named beside it (and itself).
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'

// The wings of the editor, from the ground up: each sees those before it.
const WINGS = ['model', 'ground', 'edits', 'canvas', 'pickers', 'together', 'running', 'tools', 'block', 'page']
const wingsOf = (names) => names.map((name) => `studio/editor/${name}`)

const ROOMS = [
  ['libs', []],
  ['runtime', ['libs']],
  ['host/lib', ['libs', 'runtime/types']],
  ['host/clusters', ['libs', 'runtime/types', 'host/lib']],
  // What runs in the agent process, beside the host.
  ['host/agents/process/entry.ts', ['libs', 'host/agents', 'packages/kelm-core-ai']],
  ['host/agents', ['libs', 'runtime/types', 'host/lib', 'host/clusters']],
  ['host/assistant', ['libs', 'runtime/types', 'host/lib', 'host/clusters', 'host/agents']],
  ['host/desktop', ['libs', 'runtime/types', 'host/lib', 'host/clusters', 'host/agents', 'host/assistant']],
  ['studio/core', ['libs']],
  ['studio/components', ['libs', 'studio/core']],
  ['studio/frame', ['libs', 'studio/core', 'studio/components']],
  ...wingsOf(WINGS).map((wing, floor) => [
    wing,
    ['libs', 'studio/core', 'studio/components', 'studio/editor/use-editor', ...wingsOf(WINGS.slice(0, floor))],
  ]),
  ['studio/editor', ['libs', 'studio/core', 'studio/components']],
  ['studio/assistant', ['libs', 'studio/core', 'studio/components']],
  ['studio/admin', ['libs', 'studio/core', 'studio/components']],
  ['studio', ['libs']],
  ['packages/dev-cluster', ['libs/records', 'libs/time-zones']],
  ['packages/kelm-core-ai', ['libs']],
  ['packages/scripted-engines', ['libs']],
]
// The composition roots know everything that they put together; `use-editor.ts` names the type of the whole editor, and
// `events.ts` what its rooms tell each other. Tests and scripts may look anywhere.
const FREE = [
  'host/main.ts',
  'host/start.ts',
  'studio/main.ts',
  'studio/pages.ts',
  'studio/editor/use-editor.ts',
  'studio/editor/events.ts',
]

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
      const [room, allowed] = ROOMS.find(([name]) => inside(file, name)) ?? [dirname(file), []]
      for (const [, , target] of readFileSync(join(root, file), 'utf8').matchAll(IMPORT)) {
        const path = projectPath(file, target)
        if (!path) continue
        if (!inside(path, room) && !allowed.some((name) => inside(path, name)))
          faults.push(`${file} imports ${target}: ${room} may not know ${dirname(path)}`)
      }
    }
  }
  return [...new Set(faults)]
}

function projectPath(file, target) {
  if (target.startsWith('.')) return join(dirname(file), target).replaceAll(sep, '/')
  const [alias, ...rest] = target.split('/')
  return ALIASES[alias] ? [ALIASES[alias], ...rest].join('/') : null
}
