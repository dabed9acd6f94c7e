import { isObject } from '#libs/values'
import type { Cluster } from '../../cluster'

/** The records that the cluster finds for a search. */
export async function findRecords<Found>(
  cluster: Pick<Cluster, 'request'>,
  path: string,
  body: object,
): Promise<readonly Found[]> {
  const answer = await cluster.request('POST', `${path}/search`, { body })
  return (Array.isArray(answer) ? answer.filter(isObject) : []) as Found[]
}
