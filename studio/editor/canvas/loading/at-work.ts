import { scopedStorageKey } from '#core/window/scoped-storage'
import { readPreference, writePreference } from '#core/window/preferences'

/** Held by an editor as long as it is there. The browser frees it when the page dies. */
const lockOf = (editor: string): string => `kelm-at-work-${editor}`

/** Knows which editors are at work on a blueprint, and whether one has crashed there. Others may be open beside. */
export function createAtWork(host: string) {
  const own = crypto.randomUUID()
  const crashed = new Set<string>()
  let release = () => {}
  const isOver = new Promise<void>((resolve) => (release = resolve))

  const keyOf = (guid: string) => scopedStorageKey(host, `blueprint-at-work:${guid}`)
  const write = (guid: string, editors: readonly string[]) => writePreference(keyOf(guid), editors.join(' '))
  const othersOn = (guid: string): string[] =>
    (readPreference(keyOf(guid)) ?? '').split(' ').filter((editor) => editor && editor !== own && !crashed.has(editor))

  return {
    /** To be asked before `begin`, which forgets who has crashed. */
    async hasCrashed(guid: string): Promise<boolean> {
      const others = othersOn(guid)
      if (!others.length) return crashed.size > 0
      const { held = [] } = await navigator.locks.query().catch(() => ({ held: [] }))
      const names = new Set(held.map(({ name }) => name))
      for (const editor of others) if (!names.has(lockOf(editor))) crashed.add(editor)
      return crashed.size > 0
    },

    begin(guid: string): void {
      void navigator.locks.request(lockOf(own), () => isOver)
      write(guid, [...othersOn(guid), own])
    },

    /** Without having settled everything, it looks like a crash to the next one. */
    end(guid: string, isSettled: boolean): void {
      release()
      if (isSettled) write(guid, othersOn(guid))
    },
  }
}
