import { scopedStorageKey } from '#core/window/scoped-storage'
import { readPreference, writePreference } from '#core/window/preferences'

/** The name of a lock that an editor holds as long as it is there. The browser frees it when the page dies. */
const lockOf = (editor: string): string => `kelm-at-work-${editor}`

/** Knows which editors are at work on a blueprint, and whether one has crashed there. Several may be open at once. */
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
    /** Whether an editor has crashed on this blueprint. Ask before `begin`, which forgets it. */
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

    /** Ends the work on a blueprint. If not everything is settled, the next editor takes it for a crash. */
    end(guid: string, isSettled: boolean): void {
      release()
      if (isSettled) write(guid, othersOn(guid))
    },
  }
}
