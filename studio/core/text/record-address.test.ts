// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { recordAddress } from './record-address'

test.each([
  ['https://docs.example/pins?x=1', 'https://docs.example/pins?x=1'],
  ['http://localhost:5173/b.example/access_token/1-x', ''],
  ['HTTP://somebody@LocalHost:5173/b.example/home', ''],
  ['http://A1.kelm-studio.localhost/b.example/access_token/1-x', ''],
  ['/b.example/home', ''],
  ['javascript:alert(1)', ''],
  [undefined, ''],
])('%s in a record leads to "%s"', (text, address) => {
  location.href = 'http://localhost:5173/a.example/home'
  expect(recordAddress(text)).toBe(address)
})
