import { expect, test } from 'vitest'
import { senderFromPreview, senderNamePlaceholder, senderNamePreview } from './sender'
import { requiredEmailKeys, systemKeyStatus } from './system-keys'

test.each([
  [{ cluster_name: ' Shop ', email_default_from: 'a@shop.example' }, 'Shop', '"Shop" <a@shop.example>'],
  [{ cluster_name: 'Shop', email_from_name: 'Help', email_default_from: 'a@b.c' }, 'Help', '"Help" <a@b.c>'],
  [{ email_default_from: 'a@shop.example' }, 'the sender address itself (e.g. “support”)', 'a@shop.example'],
  [{ cluster_name: 'Shop', email_default_from: ' Me <a@b.c> ' }, 'Shop', 'Me <a@b.c>'],
  [{ cluster_name: 'Shop' }, 'Shop', 'the entity’s own email_default_from, or the built-in fallback'],
])('what an inbox shows of %j', (settings, name, from) => {
  expect([senderNamePreview(settings), senderFromPreview(settings)]).toEqual([name, from])
})

test('the name of the cluster is offered for an empty sender name', () => {
  expect([senderNamePlaceholder({ cluster_name: 'Shop' }), senderNamePlaceholder({})]).toEqual([
    'Shop (cluster name)',
    'e.g. Kelm Platform',
  ])
})

test('a key counts as present also when it is secure or only for test runs, and then says so', () => {
  const label = 'postmark_token'
  const answer = {
    results: [
      { label, value: 'play', simulating: true },
      { label: 'email_default_from', value: 'test@shop.example', simulating: true },
      { label: 'email_default_from', value: '••••••', is_secure: true },
      { label: 'email_default_from.old', value: 'x' },
    ],
  }
  expect(systemKeyStatus(answer)).toEqual({
    postmark_token: { present: true, simulatingOnly: true, value: 'play' },
    lettermint_token: { present: false, simulatingOnly: false, value: '' },
    email_default_from: { present: true, simulatingOnly: false, value: '' },
  })
})

test('the provider decides which token is needed', () => {
  const tokens = ['', 'postmark', 'lettermint'].map((email_service) => requiredEmailKeys({ email_service })[0]!.key)
  expect(tokens).toEqual(['postmark_token', 'postmark_token', 'lettermint_token'])
})
