/**
 * Reads the state that a provider returns unchanged with its answer to a grant: cluster, block type, block and a random
 * part. It comes from outside, so it may be unreadable: then the list is empty.
 */
export function oauthState(text: unknown): string[] {
  try {
    // In an address "+" stands for a blank.
    return atob(String(text).replaceAll(' ', '+')).split('|')
  } catch {
    return []
  }
}
