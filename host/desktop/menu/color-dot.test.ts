import { expect, test } from 'vitest'
import { readPng } from '../../../runtime/tray/png'
import { clusterDot, dotDataUrl } from './color-dot'

test('a dot is a filled circle on nothing', () => {
  const { width, height, argb } = readPng(Buffer.from(dotDataUrl('#10b981').split(',')[1]!, 'base64'))
  const at = (x: number, y: number) => argb.subarray((y * width + x) * 4, (y * width + x) * 4 + 4).toString('hex')
  expect([at(0, 0), at(width - 1, height - 1)]).toEqual(['0010b981', '0010b981'])
  expect(at(width / 2, height / 2)).toBe('ff10b981')
})

test('a cluster’s dot shows its state, else its configured colour, else the colour of its name', () => {
  const clusters = [{ host: 'a.example', lastSeen: 1, color: '#123456' }]
  expect(clusterDot('a.example', clusters, '#dc2626')).toBe(dotDataUrl('#dc2626'))
  expect(clusterDot('a.example', clusters)).toBe(dotDataUrl('#123456'))
  expect(clusterDot('localhost', clusters)).toBe(dotDataUrl('#8b5cf6'))
})
