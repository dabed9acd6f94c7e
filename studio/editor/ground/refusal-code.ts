import { isObject, textOf } from '#libs/values'

/** The cluster names its reasons by codes, in either field. */
export const codeOf = (error: unknown): string => {
  const { error: code, message } = (isObject(error) ? error : {}) as { error?: unknown; message?: unknown }
  return (textOf(code) || textOf(message)).trim()
}

/** Clusters from before an endpoint say so in several ways. */
export const isMissingEndpoint = (error: unknown): boolean =>
  /^(?:(?:METHOD_NOT_ALLOWED|(?:ROUTE_|ENDPOINT_)?NOT_FOUND)$|cannot post\b|not found$)/i.test(codeOf(error))
