import { isNavigationFailure, NavigationFailureType, type Router } from 'vue-router'

let router: Router | null = null

/** The clients below the router need to send the window somewhere; the app root hands its router over here. */
export function navigateWith(own: Router): void {
  router = own
}

/** False when the operator stays, for the sake of changes that aren't saved. */
export async function goTo(route: string): Promise<boolean> {
  const failure = await router?.push(route).catch(() => null)
  return !isNavigationFailure(failure, NavigationFailureType.aborted)
}
