import { expect, it } from 'vitest'
import { migrateSessions } from './session-migration'

const stored = {
  'a.example': { hostname: 'real.example', username: 'ines', access_token: '1-a', last_connected_timestamp: 7 },
  'b.example': { username: 'demo' },
}

async function migrate(plaintext: unknown, { isDesktop = true, refused = '' } = {}) {
  const done: string[] = []
  const result = await migrateSessions({
    isDesktop,
    readPlaintext: () => plaintext,
    clearPlaintext: () => done.push('cleared'),
    save: async ({ host, token }) => {
      done.push(`${host} ${token}`)
      return host !== refused
    },
    log: () => {},
    rememberSeen: async (host, lastSeen) => void done.push(`${host} seen ${lastSeen}`),
  })
  return [result, done]
}

it.each([
  [
    'moves what has a token and clears the rest',
    stored,
    {},
    [1, 0, 1],
    ['real.example 1-a', 'real.example seen 7000', 'cleared'],
  ],
  ['keeps everything when one save fails', stored, { refused: 'real.example' }, [0, 1, 1], ['real.example 1-a']],
  ['does nothing in a plain browser', stored, { isDesktop: false }, [0, 0, 0], []],
  ['takes anything but an object as empty', ['x'], {}, [0, 0, 0], []],
])('%s', async (_, plaintext, options, [migrated, skipped, empty], done) => {
  expect(await migrate(plaintext, options)).toEqual([{ migrated, skipped, empty }, done])
})
