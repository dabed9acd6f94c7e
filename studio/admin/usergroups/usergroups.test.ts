// @vitest-environment happy-dom
import { ClusterSocket, NoAnswerError } from '#core/cluster/cluster-socket'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { createApp, h, ref, type App } from 'vue'
import { search } from '../../../packages/dev-cluster/search'
import AddUsersModal from './AddUsersModal.vue'
import { useMembers, type Members } from './members'
import { addTo, groupToSave, tidied } from './scopes'
import { userSearch } from './user-search'

test('scopes are added once, without the blanks around them', () => {
  expect([addTo(['users.view'], ' users.view '), addTo([], '  ')]).toEqual([null, null])
  expect(addTo(['a'], ' b ')).toEqual(['a', 'b'])
  expect(tidied([' a', '', 'a', ' '])).toEqual(['a', 'a'])
})

test('a scope that a colleague revoked stays away', () => {
  const before = { name: 'Desk', scope: ['orders_view', 'orders_edit'] }
  const stored = { name: 'Order desk', scope: ['orders_view'] }
  const typed = { scope: ['stock_view', 'orders_edit', 'orders_view'] }
  expect(groupToSave(stored, before, typed)).toEqual({ name: 'Order desk', scope: ['orders_view', 'stock_view'] })
  expect(groupToSave(stored, before, { name: 'Visitors' })).toEqual({ ...stored, name: 'Visitors' })
  expect(groupToSave(before, before, typed)).toEqual({ ...before, ...typed })
})

test.each([
  ['Ines Duarte', ['ines', 'ines.2']],
  ['duarte  in', ['ines', 'ines.2']],
  ['ines.2', ['ines.2']],
  ['Ines Vale', []],
])('somebody called "%s" is found', (text, expected) => {
  const users = [
    { username: 'ines', firstname: 'Ines', lastname: 'Duarte' },
    { username: 'ines.2', firstname: 'Ines', lastname: 'Duarte' },
    { username: 'demo', firstname: 'Robin', lastname: 'Vale' },
  ]
  expect((search(users, userSearch(text)) as typeof users).map(({ username }) => username)).toEqual(expected)
})

describe('members', () => {
  let app: App
  let members: Members
  /** The group that the page shows. */
  const group = ref('g')
  /** The guids of the group's members on the cluster. */
  let guids: string[]
  let answers: Record<string, (body: unknown) => unknown>
  const request = vi.fn(async (method: string | undefined, path: string, { body }: { body?: unknown } = {}) => {
    const answer = answers[`${method} ${path}`]
    if (!answer) throw new Error('DOCUMENT_NOT_FOUND')
    return answer(body)
  })
  const userOf = (guid: string) => ({ _meta: { guid }, username: guid, firstname: 'A', lastname: 'B' })
  const settle = () => new Promise((resolve) => setTimeout(resolve))
  const text = () => document.getElementById('app')!.textContent!.replace(/\s+/g, ' ')
  const field = () => document.querySelector('input')!

  beforeEach(async () => {
    guids = ['ines', 'gone']
    group.value = 'g'
    answers = {
      'GET _system/usergroups/g/users': () => guids,
      'GET users/ines': () => userOf('ines'),
      'GET users/otto': () => userOf('otto'),
      'POST _system/usergroups/g/users/add': (body) => void guids.push((body as { user_guid: string }).user_guid),
    }
    vi.spyOn(ClusterSocket, 'request').mockImplementation(request as never)
    request.mockClear()
    document.body.innerHTML = '<div id="app"></div>'
    app = createApp({
      setup() {
        members = useMembers(() => group.value)
        return () => (group.value === 'g' ? h(AddUsersModal, { members, group: 'g' }) : null)
      },
    })
    app.mount('#app')
    await settle()
  })
  afterEach(() => app.unmount())

  function type(value: string): void {
    field().value = value
    field().dispatchEvent(new Event('input', { bubbles: true }))
  }
  const press = (key: string) => field().dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  const enter = () => press('Enter')
  const added = () => request.mock.calls.filter(([, path]) => path.endsWith('/add')).map(([, , more]) => more?.body)

  test('somebody without a record stays a member, but a lost answer leaves nobody out', async () => {
    expect(members.value).toEqual([{ guid: 'ines', user: userOf('ines') }, { guid: 'gone' }])
    guids = ['otto']
    answers['GET users/otto'] = () => {
      throw new NoAnswerError()
    }
    await members.load()
    expect([members.value!.length, members.error]).toEqual([2, new NoAnswerError()])
  })

  test('Enter adds who was found, waits for the answer, and never guesses', async () => {
    answers['POST users/search'] = () => ({ results: [userOf('otto')] })
    type('otto')
    enter()
    await settle()
    await settle()
    expect([added(), text()]).toEqual([[{ user_guid: 'otto' }], expect.stringContaining('Added')])

    answers['POST users/search'] = () => [userOf('lena'), userOf('piet')]
    type('le')
    enter()
    await settle()
    expect([added().length, text()]).toEqual([1, expect.stringContaining('"le" was not added. Several users')])
    // Enter doesn't guess either when the people are on the screen already.
    enter()
    await settle()
    expect(added()).toHaveLength(1)
    press('ArrowDown')
    enter()
    await settle()
    expect(text()).not.toContain('was not added')
    expect(added()).toEqual([{ user_guid: 'otto' }, { user_guid: 'lena' }])
    enter()
    await settle()
    expect(added()).toHaveLength(2)
  })

  test('of several the one whose whole name was typed is meant', async () => {
    answers['POST users/search'] = () => [userOf('ottoline'), userOf('otto')]
    type('Otto')
    await settle()
    enter()
    await settle()
    expect(added()).toEqual([{ user_guid: 'otto' }])

    const imposter = { ...userOf('otto@x'), _meta: { guid: 'imposter' } }
    answers['POST users/search'] = () => [imposter, { ...userOf('ottoline'), email: 'otto@x' }]
    type('otto@x')
    await settle()
    enter()
    await settle()
    expect(added()).toHaveLength(1)
  })

  test('whoever was still being added when the page went on gets into the group that was meant', async () => {
    const answer: Record<string, () => void> = {}
    const late = (name: string, value: unknown) => () => new Promise((resolve) => (answer[name] = () => resolve(value)))
    answers['POST users/search'] = () => [userOf('otto')]
    answers['POST _system/usergroups/g/users/add'] = late('first', {})
    type('otto')
    await settle()
    enter()
    answers['POST users/search'] = () => [userOf('lena')]
    type('lena')
    await settle()
    enter()
    answers['POST users/search'] = late('search', [userOf('piet')])
    type('piet')
    enter()
    await settle()
    group.value = 'other'
    await settle()
    for (const name of ['first', 'search']) {
      answer[name]!()
      await settle()
    }
    const paths = request.mock.calls.map(([, path]) => path).filter((path) => path.endsWith('/add'))
    expect([paths, added().length]).toEqual([Array(3).fill('_system/usergroups/g/users/add'), 3])
  })

  test('where the members cannot be read, the one just added does not pass for all of them', async () => {
    answers['GET _system/usergroups/g/users'] = () => {
      throw new Error('INTERNAL_ERROR')
    }
    members.reset()
    answers['POST users/search'] = () => [userOf('otto')]
    type('otto')
    await settle()
    enter()
    await settle()
    await settle()
    expect([members.value, members.error]).toEqual([null, new Error('INTERNAL_ERROR')])
    expect(text()).toContain('Added')
  })

  test('an answer to an earlier text is dropped, a failed search said', async () => {
    let late: (users: object[]) => void = () => {}
    answers['POST users/search'] = () => new Promise((resolve) => (late = resolve))
    type('ot')
    await settle()
    answers['POST users/search'] = () => {
      throw new Error('INTERNAL_ERROR')
    }
    type('otto')
    await settle()
    late([userOf('otto')])
    await settle()
    expect(text()).toContain('The search failed.INTERNAL_ERROR')
    expect(text()).not.toContain('No users found')
  })

  test('who was refused is named until it works', async () => {
    answers['POST users/search'] = () => [userOf('otto')]
    const add = answers['POST _system/usergroups/g/users/add']!
    answers['POST _system/usergroups/g/users/add'] = () => {
      throw new Error('INSUFFICIENT_PERMISSIONS')
    }
    type('otto')
    await settle()
    enter()
    await settle()
    expect(text()).toContain('otto was not added. Your account may not change this.')
    answers['POST _system/usergroups/g/users/add'] = () => {
      throw new NoAnswerError()
    }
    enter()
    await settle()
    expect(text()).toContain('otto may not have been added.')
    answers['POST _system/usergroups/g/users/add'] = add
    enter()
    await settle()
    expect(text()).not.toContain('was not added')
  })
})
