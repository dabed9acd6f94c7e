import { isNoAnswer } from '#core/cluster/cluster-rest'

/** What `search` found. Neither a refusal nor an empty answer is a record; only a missing answer says nothing about it. */
export async function foundBy<T>(missing: string, search: () => Promise<T>): Promise<NonNullable<Exclude<T, false>>> {
  const found = await search().catch((error: unknown) => {
    throw isNoAnswer(error) ? error : new Error(missing)
  })
  if (!found) throw new Error(missing)
  return found as NonNullable<Exclude<T, false>>
}
