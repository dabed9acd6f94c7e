import { readFileSync } from 'node:fs'
import type { Dialogs, Win } from '#runtime/types'
import { isVault } from '../clusters/vault'
import type { Vault } from '../clusters/vault'
import { isSettings } from '../lib/settings'
import type { Settings } from '../lib/settings'

/** What each file has to hold, and what is gone with one that can't be used. */
const FILES: Record<string, [isValid: (value: unknown) => boolean, loss: string]> = {
  'settings.json': [isSettings, 'Your settings. The studio begins with the usual ones.'],
  'clusters.json': [Array.isArray, 'The list of your clusters. Each is there again once you open it.'],
  'sessions.json': [isVault, 'Your sign-ins. Please sign in to your clusters again.'],
}
const UNLOCK = 'are back once you unlock the keyring of this desktop and start the studio again.'
/** The setting that holds what was told before: a damaged file stays until there is something to store in its place. */
const TOLD = 'lossesTold'

function isUsable(path: string, isValid: (value: unknown) => boolean): boolean {
  try {
    return isValid(JSON.parse(readFileSync(path, 'utf8')))
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT'
  }
}

export const lostFiles = (dataFile: (name: string) => string): string[] =>
  Object.entries(FILES).flatMap(([name, [isValid, loss]]) => (isUsable(dataFile(name), isValid) ? [] : [loss]))

/** Sign-ins that can't be decrypted: their key is damaged, or the desktop's keyring is locked. */
export function lostSignIns(vault: Pick<Vault, 'list' | 'get' | 'isLocked'>): string[] {
  const lost = vault.list().flatMap(({ host }) => (vault.get(host) ? [] : [host]))
  const locked = lost.filter(vault.isLocked)
  const damaged = lost.filter((host) => !locked.includes(host))
  return [
    ...damaged.map((host) => `Your sign-in to ${host}. Please sign in there again.`),
    ...(locked.length > 0 ? [`Your sign-ins to ${new Intl.ListFormat('en').format(locked)} ${UNLOCK}`] : []),
  ]
}

/** Tells the operator of those losses that they haven't heard of yet. */
export async function tellLosses(
  losses: readonly string[],
  { dialogs, settings, folder, win }: { dialogs: Dialogs; settings: Settings; folder: string; win: Win },
): Promise<void> {
  const told = settings.get(TOLD, []) as readonly string[]
  const news = losses.filter((loss) => !told.includes(loss))
  if (news.length > 0) {
    const isDamage = news.some((loss) => !loss.endsWith(UNLOCK))
    const message = isDamage
      ? "Some of what the studio had stored can't be read."
      : "The studio can't read your sign-ins while the keyring is locked."
    const detail = news.join('\n') + (isDamage ? `\n\nDamaged files are kept in ${folder}` : '')
    await dialogs.message({ kind: 'warning', message, detail, buttons: ['OK'] }, win)
  }
  if (losses.join() !== told.join()) settings.set(TOLD, losses)
}
