import type { Router } from 'vue-router'

let router: Router | null = null

/** The clients below the router need to send the window somewhere; the app root hands its router over here. */
export function navigateWith(own: Router): void {
  router = own
}

export function goTo(route: string): void {
  void router?.push(route)
}
