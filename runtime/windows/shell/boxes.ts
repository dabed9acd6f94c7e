import type { BoxOptions } from '../../types'
import type { ShellParts, Tell } from './page'

export type DrawnBox = Omit<BoxOptions, 'signal'> & { id: number }

/**
 * Runs in the shell page: message boxes above everything else, and the system's dialog to choose files.
 *
 * A box can come up under a hand that is typing or clicking. So Enter and Escape both refuse, and the buttons answer
 * only when for half a second no box has come or gone, no press has been turned away and no other window was in front.
 */
export function shellBoxes(tell: Tell, parts: ShellParts) {
  const boxes = new Map<number, HTMLDialogElement>()
  let chosen: File[] = []
  let calm = 0

  const setWaiting = (waiting: boolean) => {
    for (const box of boxes.values()) box.ariaDisabled = String(waiting)
  }
  const waitForCalm = () => {
    clearTimeout(calm)
    setWaiting(true)
    calm = window.setTimeout(setWaiting, 500, false)
  }
  addEventListener('focus', waitForCalm)

  const element = <K extends keyof HTMLElementTagNameMap>(tag: K, text = '', className = '') =>
    Object.assign(document.createElement(tag), { textContent: text, className })

  return {
    ask({ id, kind, title, message, detail, buttons, cancelId = 0, checkbox }: DrawnBox) {
      const box = element('dialog', '', kind)
      const tick = Object.assign(element('input'), { type: 'checkbox' })
      const giveBack = parts.keepFocus()
      const answer = (button: number) => {
        box.close()
        box.remove()
        giveBack()
        boxes.delete(id)
        waitForCalm()
        tell('box', { id, button, checked: tick.checked })
      }
      if (title) box.append(element('h2', title))
      box.append(element('h1', message))
      if (detail) box.append(element('p', detail))
      if (checkbox) {
        const label = element('label')
        label.append(tick, checkbox)
        box.append(label)
      }
      const row = element('footer')
      const all = buttons.map((text, index) => {
        const button = element('button', text, index === cancelId ? 'default' : '')
        button.addEventListener('click', () => (box.ariaDisabled === 'true' ? waitForCalm() : answer(index)))
        return button
      })
      row.append(...all)
      box.append(row)
      box.addEventListener('cancel', (event) => {
        event.preventDefault()
        answer(cancelId)
      })
      boxes.set(id, box)
      document.body.append(box)
      box.showModal()
      all[cancelId]?.focus()
      waitForCalm()
    },
    dismiss(id: number) {
      boxes.get(id)?.remove()
      boxes.delete(id)
      waitForCalm()
    },

    /** How many files the operator chose; each is then at `chosen(index)`. */
    choose: (multiple: boolean, accept: string) =>
      new Promise<number>((resolve) => {
        const input = Object.assign(element('input'), { type: 'file', multiple, accept })
        const settle = () => {
          chosen = [...(input.files ?? [])]
          resolve(chosen.length)
        }
        input.addEventListener('change', settle)
        input.addEventListener('cancel', settle)
        input.click()
      }),
    chosen: (index: number) => chosen[index],
  }
}
