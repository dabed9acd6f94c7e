import { textOf } from '#libs/values'

/** Blocks name their authors by username. What to call them is known of everybody whom this window has met. */
export function createPeople() {
  const names = new Map<string, string>()
  return {
    meet({ username, firstname, lastname }: Readonly<Record<string, unknown>>): void {
      const name = [firstname, lastname].map(textOf).filter(Boolean).join(' ')
      if (name) names.set(textOf(username), name)
    },
    /** An agent writes under the name of its user, with something behind it. */
    nameOf: (username: string): string => username.replace(/^.+?(?= - |$)/, (user) => names.get(user) ?? user),
  }
}

export type People = ReturnType<typeof createPeople>
