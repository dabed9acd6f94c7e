import { expect, it } from 'vitest'
import { insideWindowsRoot, sameWindowsPath, windowsForm, windowsPlaceForm } from './path-forms'

it.each([
  ['C:\\Users\\op', 'C:\\Users\\op'],
  ['c:/users/OP/', 'C:\\users\\OP'],
  ['\\\\?\\C:\\Users\\op', 'C:\\Users\\op'],
  ['/c/Users/op', 'C:\\Users\\op'],
  ['/x', 'X:\\'],
  ['C:\\x\\..\\..\\y', 'C:\\y'],
  ['C:\\x\\.\\\\y\\', 'C:\\x\\y'],
  ['C:\\x\\..', 'C:\\'],
  ['\\\\?\\unc\\srv\\share\\x', '\\\\srv\\share\\x'],
  ['//srv/share/../x', '\\\\srv\\share\\x'],
  ['\\\\srv.local\\share', '\\\\srv.local\\share\\'],
  ['C:\\PROGRA~1\\x', 'C:\\PROGRA~1\\x'],
])('%s has the form %s', (path, form) => expect(windowsForm(path)).toBe(form))

it.each([
  '',
  'C:\\a\0b',
  7,
  'C:',
  'C:x',
  '\\x',
  'x\\y',
  '/tmp/x',
  '/cd/x',
  '/c:/x',
  '\\\\server',
  '\\\\server\\',
  '\\\\.\\C:\\x',
  '\\\\.srv\\share',
  '\\\\?\\C:',
  '\\\\?\\c:/x',
  '\\\\?\\Volume{1}\\x',
  '\\\\?\\GLOBALROOT\\x',
  '//?/C:/x',
])('%j has no form', (path) => expect(windowsForm(path)).toBeNull())

it('takes as a place only what names a file or folder by plain names', () => {
  const ways = ['a.blueprint:x', 'a.blueprint::$DATA', 'x:\\y', 'sub\\..:$I30\\..\\x', '..::$INDEX_ALLOCATION\\x']
  const devices = ['CON.blueprint', 'con', 'nul.tar.gz', 'nul .txt', 'COM¹.txt', 'conout$', 'LPT0']
  const trimmed = ['a.blueprint.', 'a.blueprint ', 'dir.\\a.blueprint', '.. \\x', '...']
  for (const name of [...ways, ...devices, ...trimmed]) expect(windowsPlaceForm(`C:\\ws\\${name}`), name).toBeNull()
  expect(windowsPlaceForm('\\\\srv\\CON\\x')).toBeNull()
  for (const name of ['console.blueprint', 'CON2', 'LPT10', ' con', 'a.b'])
    expect(windowsPlaceForm(`C:\\ws\\.\\sub\\..\\${name}`)).toBe(`C:\\ws\\${name}`)
})

it.each([
  ['sub\\x', 'C:\\ws\\sub\\x'],
  ['', 'C:\\ws'],
  ['\\x', 'C:\\x'],
  ['..\\..\\x', 'C:\\x'],
  ['C:x', null],
  ['\\\\x', null],
  ['sub\\CON', null],
])('from a base, %j leads to %s', (path, place) => {
  expect(windowsPlaceForm(path, 'C:\\ws')).toBe(place)
  expect(windowsPlaceForm(path, '/c/ws/')).toBe(place)
})

it('compares whole names, and folds no letters but those of ASCII', () => {
  expect(insideWindowsRoot('C:\\ws', 'c:\\WS\\sub\\x')).toBe(true)
  expect(insideWindowsRoot('C:\\ws', 'C:\\ws')).toBe(true)
  expect(insideWindowsRoot('C:\\ws', 'C:\\ws2\\x')).toBe(false)
  expect(insideWindowsRoot('C:\\ws', 'C:\\ws\\..\\x')).toBe(false)
  expect(insideWindowsRoot('C:\\', 'c:\\x')).toBe(true)
  expect(insideWindowsRoot('\\\\srv\\share', '\\\\SRV\\Share\\x')).toBe(true)
  expect(sameWindowsPath('/c/Users/op', 'c:\\users\\OP\\')).toBe(true)
  expect(sameWindowsPath('C:\\É', 'C:\\é')).toBe(false)
  expect(sameWindowsPath('x', 'x')).toBe(false)
})
