import { isNoAnswer } from '#core/cluster/cluster-rest'
import { messageOf } from '#libs/values'

const UNREACHABLE =
  'Could not reach this node at all. It may be stopped, or the network between here and it may be down.'

/** Sentences for errors. The first whose pattern fits the error's text counts. */
const SENTENCES: readonly (readonly [RegExp, string])[] = [
  [
    /unexpected non-whitespace|unexpected token|unexpected end of json|not valid json|JSON\.parse|<!DOCTYPE/i,
    'This node answered with something other than data. Either your session expired, or this node runs a build from before the integrations endpoints existed.',
  ],
  [/INVALID_ACCESS_TOKEN|TOKEN_EXPIRED|unauthorized/i, 'Your session expired. Sign in again and reopen this page.'],
  [/failed to fetch|network ?error|load failed/i, UNREACHABLE],
  [
    /^HOMEASSIST_NOT_AVAILABLE$/,
    'This node is not running home automation. Add [homeassist] enabled = true to its config.toml and restart it.',
  ],
  [/^HOMEASSIST_ADAPTER_NOT_FOUND$/, 'This node has no adapter of that kind configured.'],
  [
    /^HOMEASSIST_INTEGRATION_NOT_FOUND$/,
    'That integration is no longer on this node. It may have been removed from another session.',
  ],
]

/** An error code of the cluster, with its explanation. */
const CODE_WITH_DETAIL = /^[A-Z_]+: ([^]+)$/

/** Why something about an integration failed, for the operator. */
export function integrationErrorText(error: unknown): string {
  if (isNoAnswer(error)) return UNREACHABLE
  const text = messageOf(error).trim()
  const sentence = SENTENCES.find(([pattern]) => pattern.test(text))?.[1]
  const detail = CODE_WITH_DETAIL.exec(text)?.[1]
  return sentence ?? (detail ? detail.charAt(0).toUpperCase() + detail.slice(1) : text)
}
