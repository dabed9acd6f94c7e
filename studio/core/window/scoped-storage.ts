/** A browser storage key that belongs to one cluster: all clusters share the studio's storage. */
export function scopedStorageKey(host: string | null | undefined, key: string): string {
  return key ? `${host || '_nohost'}:${key}` : ''
}
