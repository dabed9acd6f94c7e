const STATUS: Record<string, number> = {
  INVALID_BODY: 400,
  INVALID_SEARCH: 400,
  INVALID_ACCESS_TOKEN: 401,
  TOKEN_EXPIRED: 401,
  SCOPE_ACCESS_FORBIDDEN: 403,
  INSUFFICIENT_PERMISSIONS: 403,
  DOCUMENT_NOT_FOUND: 404,
  ROUTE_NOT_FOUND: 404,
  METHOD_NOT_ALLOWED: 405,
  REQUEST_BODY_TOO_LARGE: 413,
  VALIDATION_FAILED: 422,
  STRICT_VALIDATION_FAILED: 422,
  INTERNAL_ERROR: 500,
}

/** A refusal with the cluster's own code; `fields` travel beside `error` in the answer. */
export class ApiError extends Error {
  readonly status: number
  constructor(
    readonly code: string,
    readonly fields: Record<string, unknown> = {},
    status?: number,
  ) {
    super(code)
    this.status = status ?? STATUS[code] ?? 400
  }
}
