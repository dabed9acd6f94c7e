import { Auth } from '#core/session/auth'
import { createEventhub } from '#core/events/eventhub'
import { createFoundation, type EditorOptions } from './foundation'

interface Ground {
  /** The parts of a cluster that the test needs. */
  cluster: object
  hub?: EditorOptions['hub']
  user?: EditorOptions['auth']['user']
  mayEdit?: (right: string) => boolean
  coreVersion?: number | '?'
}

/** A foundation for tests. The operator is "me". */
export const testGround = ({
  cluster,
  hub = createEventhub(),
  user = { username: 'me' },
  mayEdit = () => true,
  coreVersion = '?',
}: Ground) =>
  createFoundation({
    cluster: cluster as EditorOptions['cluster'],
    hub,
    auth: { user, idOf: Auth.idOf, hasAccessTo: mayEdit },
    colors: () => ({}),
    coreVersion: async () => coreVersion,
    embedPreview: false,
    textWidth: (text) => 7 * text.length,
  })
