import { isObject } from '#libs/values'
import type { RevisionOperation } from '../journal/journal'
import { maskSecret } from '#core/text/secrets'
import { isSecret, MASK } from '#libs/secrets'

/** A replacer for JSON that masks secrets. A change names its field beside the two values, so both are masked. */
const withoutSecrets = (name: string, value: unknown): unknown =>
  isObject(value) && isSecret(String(value.key))
    ? { ...value, previousValue: value.previousValue && MASK, newValue: value.newValue && MASK }
    : maskSecret(name, value)

/**
 * The operations as text, without secrets, since everybody who may read the history sees it. The quick look for
 * "oauth_" saves most of the work: few saves have a secret.
 */
function withSecretsMasked(operations: readonly RevisionOperation[]): string {
  const text = JSON.stringify(operations)
  return text.includes('oauth_') ? JSON.stringify(operations, withoutSecrets) : text
}

/** The description of a save that the timeline shows. */
export function revisionRecord(operations: readonly RevisionOperation[]) {
  const count = (wanted: string) => operations.filter(({ type }) => type === wanted).length
  return {
    id: crypto.randomUUID(),
    timestamp: Date.now(),
    description: 'Changes since last save',
    operations: withSecretsMasked(operations),
    delete_actions_count: count('delete'),
    modified_actions_count: count('update'),
    created_actions_count: count('create'),
  }
}
