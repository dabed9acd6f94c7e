/**
 * What a provider gives back unchanged with its answer to a grant: cluster, block type, block, and a random part. It comes
 * from outside. Nothing, when it can't be read.
 */
export function oauthState(text: unknown): string[] {
  try {
    // In an address "+" stands for a blank.
    return atob(String(text).replaceAll(' ', '+')).split('|')
  } catch {
    return []
  }
}
