/*
 * Damages the data files of a studio between its runs and checks what its shell reports. The three
 * starts share one directory and build on each other: the first creates the files, the second
 * meets two damaged ones, and the third must name only the newly damaged list.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { cleanUp, newDataDir, ownAddress, readJson, startCluster, startStudio } from './support/studio'

afterAll(cleanUp)

it('an operator hears once what the studio could not read', async () => {
  const cluster = await startCluster(ownAddress())
  const data = newDataDir()
  const damage = (name: string, text: string) => writeFileSync(join(data, name), text)
  const first = await startStudio(data)
  await first.open(cluster, 'home')
  await first.quit()

  const sessions = readJson(data, 'sessions.json')
  // This file remains valid JSON with one bad token, whereas settings.json is cut off and cannot
  // be parsed at all.
  sessions.records[cluster.host].token = 'AAAA'
  damage('sessions.json', JSON.stringify(sessions))
  damage('settings.json', '{"version":1,"val')
  const second = await startStudio(data)
  const shell = await second.frame('//shell.')
  await shell.getByText('Your settings.').waitFor()
  await shell.getByText(`Your sign-in to ${cluster.host}.`).waitFor()
  await shell.getByRole('button', { name: 'OK' }).click()
  // Quitting has to wait until this is on disk, because the third start reads it there.
  await expect.poll(() => readFileSync(join(data, 'settings.json'), 'utf8')).toContain('sign-in')
  expect(readdirSync(data).join()).toContain('settings.json.unreadable-')
  await second.quit()

  damage('clusters.json', '')
  const third = await startStudio(data)
  const box = (await third.frame('//shell.')).getByRole('dialog')
  await box.getByText('The list of your clusters.').waitFor()
  expect(await box.textContent()).not.toContain('sign-in')
})
