/** Whether every one of the typed words is found in the text, in any order. */
export function hasWords(text: string, typed: string): boolean {
  const said = text.toLowerCase()
  return typed
    .toLowerCase()
    .split(/\s+/)
    .every((word) => said.includes(word))
}
