import { describe, expect, it, vi } from 'vitest'
import { blueprintEmbedUrl, blueprintViewPath, isEmbedPreview, isFramed } from './embed-preview'

const guid = `${'0123456789abcdef'.repeat(4)}a12`

it('makes the addresses of a blueprint', () => {
  expect(blueprintViewPath('a.example:8000', guid)).toBe(`/a.example:8000/blueprints/view/${guid}`)
  expect(blueprintEmbedUrl('a.example', guid)).toBe(
    `/a.example/blueprints/view/${guid}?embed=preview&skip_activity=true`,
  )
})

it.each([
  ['A.example', guid],
  ['a.example/b', guid],
  ['a.example', guid.slice(1)],
  ['a.example', `0${guid}`],
  ['a.example', null],
])('makes none for %s and %s', (host, id) => {
  expect([blueprintViewPath(host, id), blueprintEmbedUrl(host, id)]).toEqual([null, null])
})

describe('an embedded preview', () => {
  const page = (search: string, top: unknown) => ({ self: 'page', top, location: { search } }) as unknown as Window
  it.each([
    [page('?embed=preview', 'page'), false],
    [page('?embed=preview', 'another'), true],
    [page('?embed=other', 'another'), false],
  ])('is a frame that says so (%#)', (frame, embedded) => {
    expect(isEmbedPreview(frame)).toBe(embedded)
  })

  it.each([
    ['window', false],
    ['studio page', true],
  ])('counts in the desktop only inside a page of the %s', (parent, framed) => {
    vi.stubGlobal('kelmDesktop', {})
    expect(isFramed({ self: 'page', parent, top: 'window' } as unknown as Window)).toBe(framed)
    vi.unstubAllGlobals()
  })

  it('may be kept from looking at the page around it', () => {
    const frame = Object.defineProperty(page('?embed=preview', null), 'top', {
      get() {
        throw new Error('cross-origin')
      },
    })
    expect(isEmbedPreview(frame)).toBe(true)
  })
})
