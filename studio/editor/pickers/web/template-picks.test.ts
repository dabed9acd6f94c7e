import { expect, it } from 'vitest'
import { block } from '../../ground/test-blocks'
import { rowForEnter } from '../choice/pick'
import { templatePicks, templateTypeFor } from './template-picks'

const shop = { _meta: { guid: 's' }, name: 'Shop' }
const plain = { _meta: { guid: 'p' }, name: 'Plain' }
const chosen = { template_guid: 's', template_name: 'Shop' }

it.each([
  ['', [shop, plain], {}, ['> Shop', 'Plain']],
  ['', [shop, plain], chosen, ['Shop (chosen)', '> Plain']],
  ['', [shop], chosen, ['Shop (chosen)']],
  ['Mail', [], chosen, ['> Mail is not a template']],
])('typing "%s" shows the templates, and what Enter takes', (text, found, fields, expected) => {
  const picks = templatePicks(found, text, block('a', fields), { pick() {}, remove() {}, create() {} })
  const taken = rowForEnter(picks, 'result')
  expect(
    picks.map(({ name, isChosen }, at) => `${at === taken ? '> ' : ''}${name}${isChosen ? ' (chosen)' : ''}`),
  ).toEqual(expected)
})

it.each([
  ['function_email_postmark', 110513, 'email'],
  ['function_email_postmark', 110512, 'ui'],
  ['relaymailconnection_send_email', 0, 'email'],
  ['web_render', 0, 'web'],
  ['uicomponent_page', 200000, 'ui'],
])('%s on core %i is put into a template of type %s', (type, version, expected) => {
  expect(templateTypeFor(type, version)).toBe(expected)
})
