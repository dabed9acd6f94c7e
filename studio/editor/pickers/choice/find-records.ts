import type { Cluster } from '../../ground/cluster'
import type { Reader } from '../../model/readers'

/** The records that the cluster finds for a search. Anybody can store anything, so `read` leaves out odd ones. */
export async function findRecords<Found>(
  cluster: Pick<Cluster, 'request'>,
  path: string,
  body: object,
  read: Reader<Found | undefined>,
): Promise<readonly Found[]> {
  const answer = await cluster.request('POST', `${path}/search`, { body })
  return (Array.isArray(answer) ? answer : []).flatMap((row) => read(row) ?? [])
}
