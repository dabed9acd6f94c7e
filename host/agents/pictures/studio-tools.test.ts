import { expect, test, vi } from 'vitest'
import { recordingLog } from '../../lib/test-tools'
import { createStudioTools, mergeTools } from './studio-tools'

const image = { data: 'AQID', mimeType: 'image/png', width: 8, height: 6 } as const

function setUp() {
  const capture = vi.fn(async () => ({ ...image, blueprint: 'g' as string | null }))
  const render = vi.fn(async () => ({ ...image, blueprint: 'g', title: 'Mail', actions: 9 }))
  const tools = createStudioTools({ screenshot: { capture }, offscreen: { render }, log: recordingLog() })
  const sayOf = async (name: string, args?: unknown) => {
    const { content } = await tools.call('a', name, args)
    expect(content[1]).toEqual({ type: 'image', data: 'AQID', mimeType: 'image/png' })
    return (content[0] as { text: string }).text
  }
  return { tools, capture, render, sayOf }
}

test('a picture of the window says what it shows, whatever the arguments are', async () => {
  const { capture, sayOf } = setUp()
  const name = 'studio_screenshot_blueprint'
  expect(await sayOf(name, null)).toBe('Blueprint g on a, captured at 8x6, whole canvas.')
  expect(capture).toHaveBeenLastCalledWith({ cluster: 'a', blueprint: null, target: null, fit: true, select: false })
  await sayOf(name, { guids: [1, '', null], select: true, fit: null, blueprint: 7 })
  expect(capture).toHaveBeenLastCalledWith({ cluster: 'a', blueprint: null, target: null, fit: true, select: false })
  capture.mockResolvedValueOnce({ ...image, blueprint: null })
  const framed = await sayOf(name, { guids: ['x', 2, 'y'], select: true, fit: false, blueprint: 'g' })
  expect(framed).toBe('Blueprint (unknown) on a, captured at 8x6, framed on 2 action(s).')
  const target = { guids: ['x', 'y'] }
  expect(capture).toHaveBeenLastCalledWith({ cluster: 'a', blueprint: 'g', target, fit: false, select: true })
})

test('a picture from the cache needs a blueprint', async () => {
  const { render, sayOf, tools } = setUp()
  const name = 'studio_render_blueprint'
  await expect(tools.call('a', name, { blueprint: '' })).rejects.toThrow('blueprint is required')
  expect(render).not.toHaveBeenCalled()
  expect(await sayOf(name, { blueprint: 'g', guids: ['x'] })).toBe(
    'Blueprint g (Mail) on a, rendered offscreen from the desktop cache (9 actions), captured at 8x6, framed on 1 action(s).',
  )
})

test('a misspelt argument is refused, or the picture would be of another blueprint', async () => {
  const { capture, tools } = setUp()
  const asked = tools.call('a', 'studio_screenshot_blueprint', { blueprintGuid: 'g' })
  await expect(asked).rejects.toThrow('does not take `blueprintGuid`. It takes: blueprint, guids, fit, select.')
  expect(capture).not.toHaveBeenCalled()
})

test("the studio's tools come last and take no name of the cluster's", async () => {
  const { tools, capture } = setUp()
  const own = { name: 'studio_render_blueprint', description: 'theirs', inputSchema: {} }
  const names = (listed: unknown) =>
    mergeTools(listed, tools).map(({ name, description }) => [name, description.length])
  expect(names([own]).map(([name]) => name)).toEqual(['studio_render_blueprint', 'studio_screenshot_blueprint'])
  expect(mergeTools([own], tools)[0]).toBe(own)
  expect(names(null)).toHaveLength(2)
  const alone = createStudioTools({ screenshot: { capture }, log: recordingLog() })
  expect([alone.list().length, alone.has('studio_render_blueprint')]).toEqual([1, false])
  await expect(alone.call('a', 'studio_render_blueprint')).rejects.toThrow(
    'unknown studio tool: studio_render_blueprint',
  )
})
