import { isNoAnswer } from '#core/cluster/cluster-rest'

/** Answers the record that `search` finds. Fails with `missing`, unless the cluster gave no answer at all. */
export async function foundBy<T>(missing: string, search: () => Promise<T>): Promise<NonNullable<Exclude<T, false>>> {
  const found = await search().catch((error: unknown) => {
    throw isNoAnswer(error) ? error : new Error(missing)
  })
  if (!found) throw new Error(missing)
  return found as NonNullable<Exclude<T, false>>
}
