/**
 * The key as commands name it: by the Latin letter of its place where the keyboard writes another alphabet. It also
 * runs in pages that know nothing of this module, so it uses nothing outside of itself.
 */
export function keyName({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  const isForeign = /^(?![\p{Script=Latin}\p{Script=Common}])[\p{L}\p{M}]/u.test(key)
  const place = code === 'Comma' ? ',' : /^Key(.)$/.exec(code)?.[1]
  return ((isForeign && place) || key).toLowerCase()
}
