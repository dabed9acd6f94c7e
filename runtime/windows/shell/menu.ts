import type { ShellParts, Tell } from './page'

/** A menu item as the shell page draws it; pressing it reports the id. */
export interface DrawnItem {
  id: string
  label: string
  kind: 'item' | 'separator' | 'checkbox'
  checked: boolean
  enabled: boolean
  keys: string
  icon?: string
  items?: DrawnItem[]
}

/** Runs in the shell page: the menu bar. */
export function shellMenu(tell: Tell, parts: ShellParts) {
  let items: DrawnItem[] = []
  let open: HTMLElement[] = []
  let giveBack: (() => void) | null = null
  const bar = () => document.querySelector<HTMLElement>('#menu')!

  const element = (tag: string, className: string, text = '') =>
    Object.assign(document.createElement(tag), { className, textContent: text })

  const closeFrom = (depth: number) => {
    for (const list of open.splice(depth)) list.remove()
    open.at(-1)?.querySelector('[aria-expanded=true]')?.setAttribute('aria-expanded', 'false')
    if (depth > 0) return
    document.querySelector('#cover')?.remove()
    for (const title of bar().children) title.setAttribute('aria-expanded', 'false')
    giveBack?.()
    giveBack = null
  }

  const press = (item: DrawnItem) => {
    closeFrom(0)
    tell('press', item.id)
  }

  const drawList = (list: DrawnItem[], depth: number, at: DOMRect, beside: boolean) => {
    closeFrom(Math.max(depth, 1))
    const menu = element('div', 'menu')
    menu.setAttribute('role', 'menu')
    for (const item of list) {
      if (item.kind === 'separator') {
        menu.append(element('hr', ''))
        continue
      }
      const row = element('button', 'row') as HTMLButtonElement
      row.disabled = !item.enabled
      row.setAttribute('role', item.kind === 'checkbox' ? 'menuitemcheckbox' : 'menuitem')
      if (item.kind === 'checkbox') row.setAttribute('aria-checked', String(item.checked))
      const mark = element('span', 'mark', item.checked ? '✓' : '')
      if (item.icon) mark.append(Object.assign(new Image(12, 12), { src: item.icon, alt: '' }))
      const label = element('span', 'label', item.label)
      row.append(mark, label, element('span', 'keys', item.items ? '›' : item.keys))
      const unfold = () => {
        drawList(item.items!, depth + 1, row.getBoundingClientRect(), true)
        row.setAttribute('aria-expanded', 'true')
      }
      row.addEventListener('pointerenter', () => {
        row.focus()
        if (label.scrollWidth > label.clientWidth) row.title = item.label
        if (item.items) unfold()
        else closeFrom(depth + 1)
      })
      row.addEventListener('click', () => (item.items ? unfold() : press(item)))
      menu.append(row)
    }
    document.body.append(menu)
    open[depth] = menu
    const { width, height } = menu.getBoundingClientRect()
    const x = beside ? (at.right + width > innerWidth ? at.left - width : at.right) : at.left
    const y = beside ? at.top - 4 : at.bottom
    menu.style.left = `${Math.max(0, Math.min(x, innerWidth - width))}px`
    menu.style.top = `${Math.max(0, Math.min(y, innerHeight - height))}px`
  }

  const unfoldTitle = (index: number) => {
    const title = bar().children[index] as HTMLElement
    giveBack ??= parts.keepFocus()
    closeFrom(1)
    open.splice(0).forEach((list) => list.remove())
    if (!document.querySelector('#cover')) {
      // A press on a page's frame would never be heard here.
      const cover = Object.assign(element('div', ''), { id: 'cover' })
      cover.addEventListener('pointerdown', () => closeFrom(0))
      document.body.append(cover)
    }
    for (const other of bar().children) other.setAttribute('aria-expanded', String(other === title))
    drawList(items[index]!.items ?? [], 0, title.getBoundingClientRect(), false)
    title.focus()
  }

  const keysIn = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>('.row:enabled')]
  const unfoldByKey = (index: number) => {
    unfoldTitle(index)
    keysIn(open[0]!)[0]?.focus()
  }
  addEventListener('keydown', (event) => {
    // Tab has led to the closed bar, and Escape leads back.
    if (event.key === 'Escape' && open.length === 0 && bar().contains(document.activeElement)) parts.keepFocus()()
    if (open.length === 0) return
    const list = open.at(-1)!
    const rows = keysIn(list)
    const at = rows.indexOf(document.activeElement as HTMLElement)
    const title = [...bar().children].findIndex((known) => known.getAttribute('aria-expanded') === 'true')
    const turn = (by: number) => unfoldTitle((title + by + items.length) % items.length)
    const goBack = () => {
      const row = open.at(-2)?.querySelector<HTMLElement>('[aria-expanded=true]')
      closeFrom(open.length - 1)
      row?.focus()
    }
    const actions: Record<string, () => void> = {
      Escape: goBack,
      ArrowDown: () => rows[(at + 1) % rows.length]?.focus(),
      ArrowUp: () => rows.at(at <= 0 ? -1 : at - 1)?.focus(),
      ArrowLeft: () => (open.length > 1 ? goBack() : turn(-1)),
      ArrowRight: () => {
        if (rows[at]?.querySelector('.keys')?.textContent !== '›') return turn(1)
        rows[at].click()
        keysIn(open.at(-1)!)[0]?.focus()
      },
    }
    const act = actions[event.key]
    if (!act) return
    event.preventDefault()
    act()
  })

  return {
    /** Opens the menu from anywhere in the window by its key, or closes it. */
    useMenu() {
      if (open.length > 0) closeFrom(0)
      // A box has to be answered first.
      else if (items.length > 0 && !document.querySelector('dialog[open]')) unfoldByKey(0)
    },
    setMenu(all: DrawnItem[]) {
      // The menu is sent again for every change in the studio, also while the operator is reading it.
      if (JSON.stringify(all) === JSON.stringify(items)) return
      if (open.length > 0) closeFrom(0)
      items = all
      bar().hidden = all.length === 0
      bar().replaceChildren(
        ...all.map(({ label }, index) => {
          const title = element('button', 'title', label)
          title.setAttribute('role', 'menuitem')
          title.setAttribute('aria-expanded', 'false')
          title.addEventListener('pointerdown', (event) => {
            event.preventDefault()
            if (title.getAttribute('aria-expanded') === 'true') closeFrom(0)
            else unfoldTitle(index)
          })
          title.addEventListener('pointerenter', () => open.length > 0 && unfoldTitle(index))
          // Enter and the space bar click without a pointer.
          title.addEventListener('click', ({ detail }) => detail === 0 && unfoldByKey(index))
          return title
        }),
      )
    },
  }
}
