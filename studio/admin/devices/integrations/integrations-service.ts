import { listOf } from '#components/format/row'
import { askHome } from '../model/cluster-home'
import type { IntegrationDefinition, IntegrationRecord } from './integrations'
import { createPreviewWrites } from './preview-writes'

/**
 * What is connected, and what can be, the node says itself. It takes no changes yet: those are answered in the page, which
 * tells the operator so.
 */
export const integrationsService = {
  ...createPreviewWrites(),
  catalog: async () => listOf((await askHome('GET', 'integrations/catalog')).catalog) as IntegrationDefinition[],
  list: async () => listOf((await askHome('GET', 'integrations')).integrations) as IntegrationRecord[],
}
