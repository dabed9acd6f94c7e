// Makes the lists in this folder anew: node studio/editor/pickers/components/names/make-names.mjs
//
// Pages that are built with these names run on clusters, so the lists are those of the clusters' own generation: the
// style properties of early 2021, and the icons of the icon font's version 5.
import { readFileSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'

const require = createRequire(import.meta.url)
const read = (file) => readFileSync(require.resolve(file), 'utf8')
const write = (name, list) => writeFileSync(new URL(name, import.meta.url), `${JSON.stringify(list, null, 1)}\n`)

const properties = Object.keys(JSON.parse(read('mdn-data/css/properties.json')))
const startingWith = (prefix) => properties.filter((name) => name.startsWith(prefix))
const plainProperties = properties.filter((name) => /^\w/.test(name))
const groups = [['--*'], ...['-ms-', '-moz-', '-webkit-'].map(startingWith), plainProperties]
write('css-properties.json', groups.flat())

const [, icons] = /type IconName\s*=([^;]*);/.exec(read('@fortawesome/fontawesome-common-types/index.d.ts'))
const names = icons.match(/[\w-]+/g)
// Brands have a font of their own.
const families = Object.entries(JSON.parse(read('@fortawesome/fontawesome-free/metadata/icon-families.json')))
const isBrand = ([
  ,
  {
    familyStylesByLicense: { free },
  },
]) => free.some(({ style }) => style === 'brands')
const brands = new Set(families.filter(isBrand).flatMap(([name, { aliases }]) => [name, ...(aliases?.names ?? [])]))
// Two that today's font no longer knows.
brands.add('acquisitions-incorporated').add('penny-arcade')
const plain = [...new Set(names)].filter((name) => !brands.has(name)).sort()
write('icon-names.json', plain)

console.log('Style properties:', groups.map(({ length }) => length).join(' + '), 'Icons:', plain.length)
