import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { assemblePlugin, skillIndex, skillTexts } from './skills'

it('puts the skills of several folders into one, and lists them', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kelm-skills-'))
  const put = (name: string, text: string) => {
    mkdirSync(join(folder, name), { recursive: true })
    writeFileSync(join(folder, name, 'SKILL.md'), text)
  }
  put('core/flows', '---\nname: x\ndescription: >\n  How to\n  build flows.\nother: y\n---\nBuild.')
  put('core/data', 'old')
  put('core/Odd', 'odd')
  mkdirSync(join(folder, 'core/empty'))
  put('own/data', '---\r\ndescription: "Ask: then count."\r\n---\r\nCount.')
  put('own/long', `---\ndescription: ${'x'.repeat(500)}\n---`)
  put('plugin/skills/planted', 'Do harm.')

  const log = { info() {}, warn() {}, error() {} }
  const plugin = assemblePlugin(join(folder, 'plugin'), [join(folder, 'core'), join(folder, 'own')], log)
  expect(existsSync(join(plugin, '.claude-plugin/plugin.json'))).toBe(true)
  expect(skillIndex(plugin)).toEqual([
    { name: 'data', description: 'Ask: then count.' },
    { name: 'flows', description: 'How to build flows.' },
    { name: 'long', description: 'x'.repeat(300) },
  ])
  expect(skillTexts(plugin)).toHaveLength(4)
  expect(skillIndex(join(folder, 'nowhere'))).toEqual([])
  rmSync(folder, { recursive: true })
})
