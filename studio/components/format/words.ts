/** Does the text hold every one of the typed words, in any order? */
export function hasWords(text: string, typed: string): boolean {
  const said = text.toLowerCase()
  return typed
    .toLowerCase()
    .split(/\s+/)
    .every((word) => said.includes(word))
}
