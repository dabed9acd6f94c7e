import { isObject, textOf } from '#libs/values'

/** The cluster's code for a refusal, which may stand in either field. */
export const refusalCode = (error: unknown): string => {
  const { error: code, message } = (isObject(error) ? error : {}) as { error?: unknown; message?: unknown }
  return (textOf(code) || textOf(message)).trim()
}

/** Whether the cluster is too old for an endpoint. Such clusters tell it in several ways. */
export const isMissingEndpoint = (error: unknown): boolean =>
  /^(?:(?:METHOD_NOT_ALLOWED|(?:ROUTE_|ENDPOINT_)?NOT_FOUND)$|cannot post\b|not found$)/i.test(refusalCode(error))
