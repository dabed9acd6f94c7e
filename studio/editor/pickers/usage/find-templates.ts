import { address } from '#components/format/address'
import { guidOf } from '#components/format/row'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { isObject, textOf } from '#libs/values'
import { LayoutTemplate } from '@lucide/vue'
import type { Caller } from '../callers/caller'
import type { Cluster } from '../../ground/cluster'

/** Finds the templates with a pin that runs this function as its default. */
export async function findTemplates(cluster: Pick<Cluster, 'request'>, value: string): Promise<readonly Caller[]> {
  const bool = { must: [{ term: { 'in_pins.default_function_guid.keyword': { value } } }] }
  const body = { limit: -1, request_cache: true, fields: ['name'], sort: { '_meta.created.keyword': 'ASC' }, bool }
  const answer = await cluster.request('POST', 'blueprinttemplates/search', { body })
  if (!Array.isArray(answer)) throw new Error('The cluster sent no list of templates.')
  return answer.filter(isObject).map((template): Caller => {
    const guid = guidOf(template)
    return {
      key: guid,
      look: () => ({ icon: LayoutTemplate, name: textOf(template.name), note: 'Template' }),
      go() {
        window.open(address`/${ClusterRest.customHost}/templates/${guid}/inpins`, '_blank')
        return false
      },
    }
  })
}
