import { ClusterRest } from '../cluster/cluster-rest'
import { Auth } from './auth'
import { createKeptTexts, type KeptTexts } from './kept-texts'

/** What the signed-in user types on a page, and has typed there before. */
export const textsOn = (page: string): KeptTexts =>
  createKeptTexts({
    host: ClusterRest.customHost,
    user: Auth.idOf(Auth.user),
    username: Auth.user?.username ?? '',
    page: () => page,
  })

/** The same at the window's address. */
export const textsHere = (): KeptTexts => textsOn(location.pathname.replace(/\/$/, ''))

/** The forms of this address that a window that is gone has left with changes, by their `place`. */
export async function formsLeft(): Promise<readonly string[]> {
  const texts = textsHere()
  const places = await texts.places()
  await texts.close()
  return places
}
