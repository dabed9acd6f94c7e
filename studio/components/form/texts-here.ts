import { Auth } from '#core/session/auth'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { createKeptTexts, type KeptTexts } from '#core/session/kept-texts'

/** What is typed at the window's address, and was typed there before. */
export function textsHere(): KeptTexts {
  const page = location.pathname.replace(/\/$/, '')
  return createKeptTexts({ host: ClusterRest.customHost, user: Auth.user?.username ?? '', page: () => page })
}

/** The forms of this address that a window that is gone has left with changes, by their `place`. */
export async function formsLeft(): Promise<readonly string[]> {
  const texts = textsHere()
  const places = await texts.places()
  await texts.close()
  return places
}
