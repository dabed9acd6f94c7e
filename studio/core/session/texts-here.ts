import { ClusterRest } from '../cluster/cluster-rest'
import { Auth } from './auth'
import { createKeptTexts, type KeptTexts } from './kept-texts'

/** The unsaved texts of the signed-in user on a page. */
export const textsOn = (page: string): KeptTexts =>
  createKeptTexts({
    host: ClusterRest.customHost,
    user: Auth.idOf(Auth.user),
    username: Auth.user?.username ?? '',
    page: () => page,
  })

/** The unsaved texts of the signed-in user at the window's address. */
export const textsHere = (): KeptTexts => textsOn(location.pathname.replace(/\/$/, ''))

/** The `place` of each form at this address that a closed window left with unsaved changes. */
export async function formsLeft(): Promise<readonly string[]> {
  const texts = textsHere()
  const places = await texts.places()
  await texts.close()
  return places
}
