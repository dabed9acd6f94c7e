let entity = 0

/** The entity of the signed-in user, which every cluster request names; 0 while none is known. */
export const EntityStore = {
  get: (): number => entity,
  set(meta: { entity?: number } | undefined): void {
    entity = meta?.entity ?? 0
  },
}
