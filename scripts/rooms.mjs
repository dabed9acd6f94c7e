// Who may import whom. A room sees only the rooms named beside it (and itself).
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'

const ROOMS = [
  ['libs', []],
  ['runtime', ['libs']],
  ['host/lib', ['libs', 'runtime/types']],
  ['host/clusters', ['libs', 'runtime/types', 'host/lib']],
  // What runs in the agent process, beside the host.
  ['host/agents/process/entry.ts', ['libs', 'host/agents', 'packages/kelm-core-ai']],
  ['host/agents', ['libs', 'runtime/types', 'host/lib', 'host/clusters']],
  ['host/desktop', ['libs', 'runtime/types', 'host/lib', 'host/clusters', 'host/agents']],
  ['studio/core', ['libs']],
  ['studio/components', ['libs', 'studio/core']],
  ['studio/editor', ['libs', 'studio/core', 'studio/components']],
  ['studio/assistant', ['libs', 'studio/core', 'studio/components']],
  ['studio/admin', ['libs', 'studio/core', 'studio/components']],
  ['studio', ['libs']],
  ['packages/dev-cluster', ['libs/records']],
  ['packages/kelm-core-ai', ['libs']],
]
// The composition roots know everything that they put together; `use-editor.ts` names the type of the whole editor, and
// `events.ts` what its rooms tell each other. Tests and scripts may look anywhere.
const FREE = [
  'host/main.ts',
  'studio/main.ts',
  'studio/pages.ts',
  'studio/editor/use-editor.ts',
  'studio/editor/events.ts',
]

// The floors of the editor, from the ground up, with their rooms and the files that stand alone. Each sees the floors
// below its own, and on its own floor what is named before it. `editor.ts` puts them together by these names.
const EDITOR = 'studio/editor'
const FLOORS = {
  base: 'letters lifetime listeners cluster help-texts hold-pointer people unseen-field use-editor use-typed model',
  ground:
    'BlockIcon test-blocks blocks selection text-width types state components shapes foundation test-ground journal',
  edits: 'drafts functions',
  surface: 'canvas console history',
  flow: 'loading wiring',
  choices: 'callers pickers remote',
  activity: 'layout presence running',
  aids: 'validation block arranging explorer finder minimap side-menu tools timeline snapshots text-form views',
  page: 'sharing traffic value-windows run-tools panels menus block-tools editor EditorPage BlueprintView',
}
const UPWARDS = Object.values(FLOORS).flatMap((rooms) => rooms.split(' '))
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
        else if (room === EDITOR && inside(path, room)) faults.push(...floorFaults(file, target, path))
      }
    }
  }
  return [...new Set(faults)]
}

/** What speaks against an import within the editor. */
function floorFaults(file, target, path) {
  const [from, to] = [file, path].map((place) => place.split('/')[2].replace(/\.(ts|vue)$/, ''))
  const unknown = [from, to].find((room) => !UPWARDS.includes(room))
  if (unknown) return [`${EDITOR}/${unknown} has no floor yet: name it in FLOORS of scripts/rooms.mjs`]
  if (UPWARDS.indexOf(to) <= UPWARDS.indexOf(from)) return []
  const places = `what needs both belongs in ${to} or above it, what both need in ${from} or below it`
  return [`${file} imports ${target}: ${to} stands above ${from}; ${places}`]
}

function projectPath(file, target) {
  if (target.startsWith('.')) return join(dirname(file), target).replaceAll(sep, '/')
  const [alias, ...rest] = target.split('/')
  return ALIASES[alias] ? [ALIASES[alias], ...rest].join('/') : null
}
