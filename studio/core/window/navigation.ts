type Go = (route: string) => Promise<boolean>

let go: Go | null = null

/** The clients below the router need to send the window somewhere; the app root hands over how. */
export function navigateWith(own: Go): void {
  go = own
}

/** False when the operator stays, for the sake of changes that aren't saved. */
export const goTo = async (route: string): Promise<boolean> => (await go?.(route)) ?? true
