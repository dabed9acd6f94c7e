import type { BoxOptions } from '../../types'
import type { ShellParts, Tell } from './page'

export type DrawnBox = Omit<BoxOptions, 'signal'> & { id: number }

/**
 * Runs in the shell page: message boxes above everything else, and the system's dialog to choose files.
 *
 * A box can come up under a hand that is typing or clicking. So Enter and Escape both refuse, and the buttons answer
 * only a press in a calm moment (`#libs/calm`).
 */
export function shellBoxes(tell: Tell, parts: ShellParts) {
  const boxes = new Map<number, HTMLDialogElement>()
  let chosen: File[] = []

  const harmlessIn = (box?: HTMLDialogElement) => box?.querySelector<HTMLButtonElement>('.default')
  const giveKeyboard = () => harmlessIn([...boxes.values()].at(-1))?.focus()
  const calm = parts.watchCalm(window, {
    changed(isCalm) {
      for (const box of boxes.values()) box.ariaDisabled = String(!isCalm)
    },
    typed: giveKeyboard,
  })

  // A page below asks for the keyboard, too, as for a text that was just read, and a press beside the buttons takes it
  // from them. Another program may keep it.
  for (const event of ['blur', 'focusout'])
    addEventListener(event, () =>
      setTimeout(() => {
        if (document.hasFocus() && !document.activeElement?.matches('dialog :is(button, input)')) giveKeyboard()
      }),
    )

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
        calm.disturb()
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
        button.addEventListener('click', () => calm.meant() && answer(index))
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
      harmlessIn(box)?.focus()
      calm.disturb()
    },
    isAsking: () => boxes.size > 0,
    dismiss(id: number) {
      boxes.get(id)?.remove()
      boxes.delete(id)
      calm.disturb()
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
