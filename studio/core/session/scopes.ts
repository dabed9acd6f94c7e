import { Logger } from '../events/logger'

export interface ScopedUser {
  scope?: readonly string[]
  extended_scope?: readonly string[]
}

const log = new Logger('LibsScopes')

export const Scopes = {
  /** Does the user's token allow every one of the scopes? Each is "resource_action" or "resource.action". */
  hasScope(required: string | readonly string[], user: ScopedUser | null | undefined): boolean {
    if (!user?.scope) {
      log.debug('User does not exist or does not have scope')
      return false
    }
    const granted = new Set([...(user.extended_scope ?? []), ...user.scope])
    return granted.has('*') || [required].flat().every((scope) => allows(granted, scope))
  },
}

function allows(granted: ReadonlySet<string>, scope: string): boolean {
  const name = scope.replace('.', '_')
  const split = name.lastIndexOf('_')
  if (split < 0) {
    log.error(`Scope ${scope} does not have an action`)
    return false
  }
  const allowed = granted.has(`${name.slice(0, split)}_*`) || granted.has(name)
  log.debug(`User scope ${scope} returns ${allowed}`)
  return allowed
}
