import { expect, it } from 'vitest'
import { windowsDirectory, windowsEnv, windowsParentEnv } from './windows-environment'

const env = {
  appdata: 'C:\\Users\\op\\AppData\\Roaming',
  APPDATA: 'C:\\Users\\op\\AppData\\Roaming',
  temp: 'C:\\one',
  TEMP: 'C:\\two',
  SystemRoot: 'C:\\evil',
  Path: 'C:\\evil',
  PATHEXT: '.JS',
  NODE_OPTIONS: '--require C:\\evil.js',
}

it('gives a Windows program nothing inherited but the folders and name of the operator', () => {
  expect(windowsEnv(windowsParentEnv({ env, windowsDir: 'C:\\Windows', home: 'C:\\Users\\op' }))).toEqual({
    SystemRoot: 'C:\\Windows',
    windir: 'C:\\Windows',
    APPDATA: 'C:\\Users\\op\\AppData\\Roaming',
    PATH: 'C:\\Windows\\System32;C:\\Windows;C:\\Windows\\System32\\Wbem;C:\\Windows\\System32\\WindowsPowerShell\\v1.0',
    PATHEXT: '.COM;.EXE',
    ComSpec: 'C:\\Windows\\System32\\cmd.exe',
    NoDefaultCurrentDirectoryInExePath: '1',
  })
  for (const windowsDir of [null, 'C:\\', 'C:\\Windows\\', '\\\\srv\\share\\Windows', 'C:/Windows', 'C:\\Win;dows'])
    expect(() => windowsParentEnv({ env, windowsDir, home: '' })).toThrow('The Windows folder is not known')
})

it.each([
  ['\\\\?\\C:\\Windows', 'C:\\Windows'],
  ['c:\\windows\\', 'C:\\windows'],
  ['\\\\?\\Volume{1}\\Windows', null],
  ['\\\\srv\\share\\Windows', null],
  ['C:\\', null],
])('the system says that Windows lives in %s: %s', (answer, folder) => {
  expect(windowsDirectory({ realpath: () => answer })).toBe(folder)
})
