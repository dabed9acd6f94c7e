// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import type { Moment, Press, Release } from '../../canvas/pointer'
import type { ActionRecord } from '../../model/records'
import { block } from '../../ground/test-blocks'
import { createResizeFrame } from './resize-frame'

it('a frame that somebody moves while it is being resized stays where they put it, and Escape gives its size back', () => {
  const blocks = createBlocks()
  const frame = (position: [number, number]) => block('frame', { type: 'group', position, width: 300, height: 200 })
  blocks.put([frame([100, 100])])
  const written: ActionRecord[] = []
  const updateActionWithData = (resized: ActionRecord) => written.push(resized) > 0
  const press = createResizeFrame({ blocks, canEdit: () => true, drafts: { updateActionWithData } })

  document.body.innerHTML =
    '<section class="group" bp-action-guid="frame"><i class="group-resize group-resize-h"></i></section>'
  const target = document.querySelector('i')!
  const at = (x: number) => ({ event: { button: 0 }, point: { x, y: 0 } }) as Moment
  const hold = press({ ...at(400), target, head: null, pin: null } as Press)!
  hold.move(at(440))
  blocks.put([frame([500, 600])])
  hold.release({ ...at(440), pin: null } as Release)
  expect(written).toMatchObject([{ position: [500, 600], width: 340, height: 200 }])

  const givenUp = press({ ...at(400), target, head: null, pin: null } as Press)!
  givenUp.move(at(440))
  givenUp.release({ ...at(440), event: { type: 'pointercancel' }, pin: null } as Release)
  expect([written.length, target.parentElement!.style.width]).toEqual([1, '300px'])
})
