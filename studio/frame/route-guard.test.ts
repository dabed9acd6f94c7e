// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createMemoryHistory, type Router } from 'vue-router'
import { Auth } from '#core/session/auth'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { eventhub } from '#core/events/eventhub'
import { createStudioRouter } from './router'

let router: Router
const askForSignIn = vi.fn()

/** The address at which a navigation ends; null when it was abandoned. */
async function visit(address: string): Promise<string | null> {
  return (await router.push(address)) ? null : router.currentRoute.value.fullPath
}

beforeEach(() => {
  ClusterRest.customHost = ''
  Auth.authenticated = false
  vi.spyOn(Auth, 'getUser').mockRejectedValue(new Error('TOKEN_EXPIRED'))
  eventhub.on('show-login', askForSignIn)
  router = createStudioRouter({ AccessTokenHandler: { template: '' } }, createMemoryHistory())
})
afterEach(() => {
  eventhub.off('show-login', askForSignIn)
  askForSignIn.mockClear()
  Auth.removeAccesstoken()
})

describe('the return from an OAuth provider', () => {
  const back = (state: string) => visit(`/oauth?code=c%2F1&state=${encodeURIComponent(state)}#part`)

  it('goes to the cluster that started it, with code and state unchanged', async () => {
    const state = btoa('brightmoor.example|mail|g1')
    expect(await back(state)).toBe(`/brightmoor.example/oauth?code=c/1&state=${state}#part`)
  })

  it('brings a refusal there too', async () => {
    const state = btoa('brightmoor.example|mail|g1')
    const refused = `oauth?error=access_denied&state=${state}`
    expect(await visit(`/${refused}`)).toBe(`/brightmoor.example/${refused}`)
  })

  it.each([
    ['no base64', '%%%'],
    ['an address of its own', btoa('/evil.example|mail')],
    ['a path', btoa('a/../b|mail')],
    ['itself', btoa('oauth|mail')],
    ['nothing', btoa('|mail')],
  ])('is abandoned when the state names %s', async (_, state) => {
    expect(await back(state)).toBeNull()
  })
})

it('takes the cluster from the first address only, as typed', async () => {
  await visit('/Brightmoor.Example/home')
  await visit('/other.example/home')
  expect(ClusterRest.customHost).toBe('Brightmoor.Example')
})

it('lets the token return page through without asking for the sign-in page', async () => {
  expect(await visit('/a/access_token/t-1')).toBe('/a/access_token/t-1')
  expect(askForSignIn).not.toHaveBeenCalled()
})

it('takes a token out of the address and signs in with it', async () => {
  expect(await visit('/a/home?access_token=abc&tab=2#part')).toBe('/a/home?tab=2#part')
  expect(Auth.getAccesstoken()).toBe('1-abc')
  expect(Auth.getUser).toHaveBeenCalledOnce()
  expect(askForSignIn).toHaveBeenCalledOnce()
})

it('asks for the sign-in page only while nobody is signed in', async () => {
  await visit('/a/home')
  Auth.authenticated = true
  await visit('/a/usage')
  expect(askForSignIn).toHaveBeenCalledOnce()
})
