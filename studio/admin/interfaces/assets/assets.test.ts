import { expect, test } from 'vitest'
import { search } from '../../../../packages/dev-cluster/search'
import {
  assetAddress,
  assetSize,
  badgeTone,
  fileKind,
  isSystemAsset,
  newFileKind,
  newFileSize,
  typeLabel,
} from './asset'
import { assetSearch, toggleFilter, type Filter } from './asset-search'
import {
  directoryFromAddress,
  directoryInAddress,
  entriesOf,
  lastModified,
  loadDirectories,
  readDirectories,
} from './directories'

test.each([
  ['localhost', '/public/portal/logo.svg', 'http://localhost:8000/static/portal/logo.svg'],
  ['shop.example', '/public//a b/50% #1?.png', 'https://shop.example/static/a%20b/50%25%20%231%3F.png'],
  ['shop.example', 'system_assets/imports/prices.csv', 'https://shop.example/system_assets/imports/prices.csv'],
  ['shop.example', '/publications/may.pdf', 'https://shop.example/publications/may.pdf'],
  ['shop.example', '', '#'],
])('on %s "%s" is at %s', (host, path, address) => expect(assetAddress(host, { path })).toBe(address))

test.each([
  ['/public/logo.svg', '/public', false],
  ['/system_assets/imports/a.csv', '/system_assets/imports', true],
  ['/public/_Protected/a.csv', '', true],
  ['', '/system_assets', false],
])('%s in %s is for the system: %s', (path, directory, is) => expect(isSystemAsset({ path, directory })).toBe(is))

const OFFICE = 'application/vnd.openxmlformats-officedocument'
test.each([
  ['', 'Unknown', ''],
  ['image/png', 'PNG', 'ok'],
  ['text', 'Text', 'info'],
  ['application', 'Application', 'warn'],
  ['application/pdf', 'PDF', 'warn'],
  [`${OFFICE}.spreadsheetml.sheet`, 'Spreadsheet', 'warn'],
  [`${OFFICE}.wordprocessingml.document`, 'Document', 'warn'],
  ['font/woff2', 'font/woff2', ''],
])('"%s" is called %s', (type, label, tone) => expect([typeLabel(type), badgeTone(type)]).toEqual([label, tone]))

test('bytes of no known kind are code when stored, and any file before', () => {
  const [stored, fresh] = [fileKind, newFileKind].map((kindOf) => kindOf('application/octet-stream').icon)
  expect([stored, fresh]).toEqual([fileKind('application/json').icon, fileKind('').icon])
})

test.each([
  [0, 'Unknown', '0 Bytes'],
  [1000, '1000.0 B', '1000 Bytes'],
  [1536, '1.5 KB', '1.5 KB'],
  [1024 ** 2, '1.0 MB', '1 MB'],
])('%s bytes are %s when stored, %s before', (bytes, stored, fresh) =>
  expect([assetSize(bytes), newFileSize(bytes)]).toEqual([stored, fresh]),
)

test('only one of the filters on visibility holds', () => {
  const pressed: Filter[] = ['Public', 'Images', 'Not public', 'Videos', 'Images']
  expect(pressed.reduce(toggleFilter, [] as readonly Filter[])).toEqual(['Not public', 'Videos'])
})

test('directories between those with files, and the newest file below each', () => {
  const now = Math.floor(Date.now() / 1000)
  const bucket = (key: string, ago: number) => ({ key, modified: { value: now - ago } })
  const buckets = [
    bucket('/', 0),
    bucket('', 0),
    bucket('/public/b.c/deep', 86_400),
    bucket('/public/b.c/deep/er', 7200),
    bucket('/public/constructor', -600),
    bucket('/public/Z', -7200),
    bucket('/public/b', 60),
    bucket('/public/../c', 0),
  ]
  const directories = readDirectories({ directories: { buckets } })
  expect(entriesOf(directories, '/')).toEqual(['public'])
  expect(entriesOf(directories, '/public').map((name) => [name, lastModified(directories, '/public', name)])).toEqual([
    ['..', ' -- '],
    ['Z', ' -- '],
    ['b', 'a minute ago'],
    ['b.c', '2 hours ago'],
    ['constructor', 'a few seconds ago'],
  ])
  expect(entriesOf(directories, '/nowhere/at/all')).toEqual(['..'])
})

test.each([
  ['/', ''],
  ['/public/products', 'public@products'],
  ['/public/icons@2x/100%40', 'public@icons%402x@100%2540'],
])('%s is "%s" in an address, and back', (directory, text) =>
  expect([directoryInAddress(directory), directoryFromAddress(text)]).toEqual([text, directory]),
)

test('files and directories beyond the first hundred can be reached', async () => {
  const files = Array.from({ length: 150 }, (_, n) => ({ name: `${n}`, directory: '/public', _meta: { guid: `${n}` } }))
  const more = assetSearch({ directory: '/public', text: '', filters: [], offset: 100 })
  expect(search(files, more)).toMatchObject({ hits: 150, results: files.slice(100) })

  const spread = files.map((file) => ({ ...file, directory: `/public/${file.name}` }))
  const directories = await loadDirectories(async (body) => search(spread, body))
  expect(entriesOf(directories, '/public')).toHaveLength(151)
})
