import { textOf } from '#libs/values'

/** Names of people by username, which is all that a block has of its authors. Only people met here are known. */
export function createPeople() {
  const names = new Map<string, string>()
  return {
    meet({ username, firstname, lastname }: Readonly<Record<string, unknown>>): void {
      const name = [firstname, lastname].map(textOf).filter(Boolean).join(' ')
      if (name) names.set(textOf(username), name)
    },
    /** The name of an author. An agent writes under its user's name with an addition, which stays. */
    nameOf: (username: string): string => username.replace(/^.+?(?= - |$)/, (user) => names.get(user) ?? user),
  }
}

export type People = ReturnType<typeof createPeople>
