import { expect, it } from 'vitest'
import { formatSeconds, formatTime, nodeColor, timeLeft } from './log-texts'

it('writes spans, and warns of scopes that end soon', () => {
  const spans = { 59: '59s', 3599: '59m59s', 3600: '1h', 5400: '1h30m', 600: '10m' }
  for (const [seconds, text] of Object.entries(spans)) expect(formatSeconds(Number(seconds))).toBe(text)
  const left = (ms: number) => timeLeft({ scope: 'a', expires_at: new Date(10_000 + ms).toISOString() }, 10_000)
  expect([left(59_400), left(400), left(-5)]).toEqual([
    { text: '59s', tone: 'warn' },
    { text: 'expired', tone: 'warn' },
    { text: 'expired', tone: 'bad' },
  ])
  expect(timeLeft({ scope: 'a', ttl_left: '3 min' }, 0).text).toBe('3 min')
})

it('writes times to the millisecond, and leaves alone what is none', () => {
  expect(formatTime(new Date(2024, 2, 5, 14, 3, 7, 42).toISOString())).toBe('14:03:07.042')
  expect([formatTime('soon'), formatTime(undefined)]).toEqual(['soon', ''])
})

it('gives each host its colour', () => {
  expect([nodeColor('a'), nodeColor('node1')]).toEqual(['hsl(97, 70%, 72%)', 'hsl(111, 70%, 72%)'])
})
