// A sentence for the sign-in page. Session storage keeps it while the window's address changes.
const KEY = 'studio_signin_notice'

export const endedNotice = (host: string): string => `Your session on ${host} has ended. Sign in again to go on.`

export function leaveSignInNotice(sentence: string): void {
  try {
    sessionStorage.setItem(KEY, sentence)
  } catch {
    // Without storage the sign-in page simply shows no reason.
  }
}

export function takeSignInNotice(): string | null {
  try {
    const sentence = sessionStorage.getItem(KEY)
    sessionStorage.removeItem(KEY)
    return sentence
  } catch {
    return null
  }
}
