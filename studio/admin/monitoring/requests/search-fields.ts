import { guidOf, recordsIn } from '#components/format/row'
import type { SearchConfig, ValueSuggestion } from '#components/search/query'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { isObject, textOf } from '#libs/values'

const LONGEST_NAME = 32
const MOST = 8
const NAMES = ['username', 'name', 'firstname', 'lastname', 'email']

/** Suggests users whose name holds the text, or without one the users who came last. */
async function suggestUsers(typed: string): Promise<ValueSuggestion[]> {
  const text = typed.trim()
  if (text.length > LONGEST_NAME) return []
  const clauses = NAMES.map((name) => ({ wildcard: { [name]: { value: `*${text}*`, case_insensitive: true } } }))
  const body = text
    ? { bool: { should: clauses, minimum_should_match: 1 }, limit: MOST }
    : { bool: { must: [] }, sort: { last_activity: 'DESC' }, limit: MOST }
  const reply = await ClusterSocket.request<unknown>('POST', 'users/search', { body })
  return recordsIn(isObject(reply) ? reply.results : reply).flatMap((user) => {
    const value = guidOf(user)
    const email = textOf(user.email)
    const label = textOf(user.name) || textOf(user.username) || email || value
    return value ? [{ value, label, hint: email === label ? '' : email }] : []
  })
}

const FLAG = { operators: ['=', '!='], values: ['true', 'false'] } as const

/** The fields by which the log can be filtered. */
export const searchConfig: SearchConfig = {
  fields: [
    { name: 'uri', alias: 'url', label: 'URL', operators: ['~', '!~', '=', '!='] },
    {
      name: 'method',
      label: 'Method',
      operators: ['=', '!='],
      caseInsensitive: true,
      values: ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'OPTIONS', 'HEAD'],
    },
    {
      name: 'status_code',
      alias: 'status',
      label: 'Status',
      type: 'number',
      operators: ['=', '!=', '>', '<', '>=', '<='],
      values: ['200', '201', '204', '301', '302', '400', '401', '403', '404', '429', '500', '502', '503'],
    },
    {
      name: 'duration',
      alias: 'ms',
      label: 'Duration (ms)',
      type: 'number',
      operators: ['>', '<', '>=', '<=', '=', '!='],
    },
    { name: 'ip', label: 'IP address', operators: ['=', '!=', '~', '!~', '+', '-'] },
    {
      name: 'ip_country',
      alias: 'country',
      label: 'Country',
      operators: ['=', '!=', '+', '-'],
      values: ['NL', 'BE', 'DE', 'FR', 'GB', 'US'],
    },
    { name: 'user_agent', alias: 'ua', label: 'User-Agent', operators: ['~', '!~', '=', '!=', '+', '-'] },
    {
      name: 'user_guid',
      alias: 'user',
      label: 'User',
      operators: ['=', '!=', '+', '-'],
      suggestValues: suggestUsers,
    },
    { name: 'is_bot', label: 'Is bot', ...FLAG },
    { name: 'is_ai', label: 'Is AI', ...FLAG },
    { name: 'is_mobile', label: 'Is mobile', ...FLAG },
    { name: 'uri_querystring_data', alias: 'query', label: 'Query params', operators: ['+', '-'] },
    { name: '_meta.created', alias: 'at', label: 'Time', type: 'time', operators: ['>', '>=', '<', '<=', '='] },
  ],
}
