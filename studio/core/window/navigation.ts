type Go = (route: string) => Promise<boolean>

let go: Go | null = null

/** Takes over how to navigate from the app root, for clients that can't import the router. */
export function navigateWith(own: Go): void {
  go = own
}

/** Leads the window to a route. False when the operator stays because of unsaved changes. */
export const goTo = async (route: string): Promise<boolean> => (await go?.(route)) ?? true
