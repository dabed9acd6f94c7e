import { textOf } from '#libs/values'

/**
 * An address in which each value is one path segment or one query value, whatever it holds:
 * address`/${host}/redis/keys/${key}`
 */
export function address(texts: TemplateStringsArray, ...values: unknown[]): string {
  // A colon is fine in both, and the host may have a port: the routes know it as "localhost:8000".
  const encoded = values.map((value) => encodeURIComponent(textOf(value).toWellFormed()).replaceAll('%3A', ':'))
  return String.raw({ raw: texts }, ...encoded)
}
