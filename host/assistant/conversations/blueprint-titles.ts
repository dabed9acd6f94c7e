/** The titles of blueprints, for whoever can't wait for one. */
export function createBlueprintTitles(find: (cluster: string, guid: string) => Promise<string | null>) {
  const known = new Map<string, string>()
  return {
    async learn(cluster: string, guids: readonly string[]): Promise<void> {
      const learn = async (guid: string) => {
        const title = await find(cluster, guid).catch(() => null)
        if (title) known.set(`${cluster}\n${guid}`, title)
      }
      await Promise.all(guids.map(learn))
    },
    of: (cluster: string, guid: string): string | null => known.get(`${cluster}\n${guid}`) ?? null,
  }
}

export type BlueprintTitles = ReturnType<typeof createBlueprintTitles>
