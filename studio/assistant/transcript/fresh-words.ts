import { watch, type Ref } from 'vue'

const FRESH_MS = 300
const NAME = 'fresh-words'

/** The last text within an element. Empty ones are marks of the framework. */
function lastText(element: Element): Text | null {
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  let last = texts.lastChild() as Text | null
  while (last && !last.length) last = texts.previousNode() as Text | null
  return last
}

/** Shows what has just been added to a text in a fainter colour. The document itself stays as it is. */
export function useFreshWords(element: Readonly<Ref<HTMLElement | null>>, length: () => number): void {
  if (!globalThis.CSS?.highlights) return
  let fresh = 0
  function mark(change: number): void {
    fresh += change
    const text = element.value && lastText(element.value)
    if (!text) return
    const range = new Range()
    range.setStart(text, Math.max(0, text.length - fresh))
    range.setEnd(text, text.length)
    CSS.highlights.set(NAME, new Highlight(range))
  }
  watch(
    length,
    (now, before) => {
      mark(now - before)
      setTimeout(mark, FRESH_MS, before - now)
    },
    { flush: 'post' },
  )
}
