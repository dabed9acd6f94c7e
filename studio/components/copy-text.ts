/** Answers whether the text is on the clipboard now. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return copySelected(text)
  }
}

/** Where a page may not write to the clipboard, the operator's own selection can still be copied. */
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
