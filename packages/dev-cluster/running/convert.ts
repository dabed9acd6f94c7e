// Pins take what other pins give, whatever its type: texts hold numbers and JSON.

export const textOf = (value: unknown): string =>
  value === null || value === undefined ? '' : typeof value === 'object' ? JSON.stringify(value) : String(value)

export function numberOf(value: unknown): number | null {
  const text = textOf(value).trim().replace(',', '.')
  return text === '' || Number.isNaN(Number(text)) ? null : Number(text)
}

export const conditionOf = (value: unknown): boolean => value === true || value === 'true'

export function listOf(value: unknown): unknown[] {
  const list = typeof value === 'string' ? parsed(value) : value
  return Array.isArray(list) ? list : []
}

export function objectOf(value: unknown): Record<string, unknown> {
  const object = typeof value === 'string' ? parsed(value) : value
  return typeof object === 'object' && object !== null && !Array.isArray(object) ? { ...object } : {}
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** The field at a path: "address.city" names a field inside another one. */
export const fieldOf = (value: unknown, path: string): unknown =>
  path.split('.').reduce<unknown>((inner, name) => objectOf(inner)[name], value)

export function withField(object: Record<string, unknown>, path: string, value: unknown): Record<string, unknown> {
  const [name = '', ...rest] = path.split('.')
  return { ...object, [name]: rest.length > 0 ? withField(objectOf(object[name]), rest.join('.'), value) : value }
}
