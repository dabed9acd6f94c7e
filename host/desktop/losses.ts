import { readFileSync } from 'node:fs'
import type { Dialogs, Win } from '#runtime/types'
import type { Vault } from '../clusters/vault'
import type { Settings } from '../lib/settings'

/** What is gone with a file that can't be read. */
const FILES = {
  'settings.json': 'Your settings. The studio begins with the usual ones.',
  'clusters.json': 'The list of your clusters. Each is there again once you open it.',
  'sessions.json': 'Your sign-ins. Please sign in to your clusters again.',
}
/** The setting that holds what was told before: a damaged file stays until there is something to store in its place. */
const TOLD = 'lossesTold'

function isReadable(path: string): boolean {
  try {
    JSON.parse(readFileSync(path, 'utf8'))
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT'
  }
}

export const lostFiles = (dataFile: (name: string) => string): string[] =>
  Object.entries(FILES).flatMap(([name, loss]) => (isReadable(dataFile(name)) ? [] : [loss]))

/** Sign-ins that can't be decrypted: their key is damaged, or the system doesn't give it. */
export const lostSignIns = (vault: Pick<Vault, 'list' | 'get'>): string[] =>
  vault.list().flatMap(({ host }) => (vault.get(host) ? [] : [`Your sign-in to ${host}. Please sign in there again.`]))

/** Tells the operator what they haven't heard yet. */
export async function tellLosses(
  losses: readonly string[],
  { dialogs, settings, folder, win }: { dialogs: Dialogs; settings: Settings; folder: string; win: Win },
): Promise<void> {
  const told = settings.get(TOLD, []) as readonly string[]
  const news = losses.filter((loss) => !told.includes(loss))
  if (news.length > 0) {
    const message = "Some of what the studio had stored can't be read."
    const detail = `${news.join('\n')}\n\nDamaged files are kept in ${folder}`
    await dialogs.message({ kind: 'warning', message, detail, buttons: ['OK'] }, win)
  }
  if (losses.join() !== told.join()) settings.set(TOLD, losses)
}
