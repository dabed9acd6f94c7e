import { recordsIn } from '#components/format/row'
import { askHome } from '../model/cluster-home'
import { definitionFrom, integrationFrom } from './integrations'
import { createPreviewWrites } from './preview-writes'

/**
 * Integrations, and the kinds of them, are read from the node. It takes no changes yet: those are answered in the page,
 * which tells the operator so.
 */
export const integrationsService = {
  ...createPreviewWrites(),
  catalog: async () => recordsIn((await askHome('GET', 'integrations/catalog')).catalog).map(definitionFrom),
  list: async () => recordsIn((await askHome('GET', 'integrations')).integrations).map(integrationFrom),
}
