/** Copies a text, and answers whether it is on the clipboard now. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return copySelected(text)
  }
}

/** Copies through the operator's selection, which works where a page may not write to the clipboard. */
function copySelected(text: string): boolean {
  const holder = document.createElement('pre')
  holder.textContent = text
  holder.style.userSelect = 'text'
  document.body.append(holder)
  getSelection()?.selectAllChildren(holder)
  const isCopied = document.execCommand('copy')
  holder.remove()
  return isCopied
}
