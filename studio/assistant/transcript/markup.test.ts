/*
 * Tests the reader that turns the assistant's markup into blocks and inline parts, its blueprint
 * links and its diff lines. Results are flattened into short strings so that a table row shows
 * input and outcome side by side. Beyond fixed examples, a property test compares reading in
 * growing pieces with reading at once, and very long inputs guard the running time.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { blueprintLink, createTextReader, diffLines, inline, textBlocks, type Part } from './markup'

/**
 * 67 characters: 64 hexadecimal digits and a three-character ending. A case below shortens the
 * first part to 63 and expects no link.
 */
const GUID = `${'a'.repeat(64)}b01`
const cluster = 'a.example'
/**
 * The capital A differs from `cluster` on purpose: the host is matched whatever its case, while
 * 'Blueprints' in the path is refused further down.
 */
const link = `/A.example/blueprints/view/${GUID}`

/** Parts as short texts: code in backticks, bold in asterisks, links with their target. */
const shown = (parts: readonly Part[]) =>
  parts.map(({ text, code, bold, blueprint }) =>
    blueprint ? `${text}>${blueprint.action}` : code ? `\`${text}\`` : bold ? `*${text}*` : text,
  )

// Marks without a partner stay plain text, and code wins over bold inside it. A link to a
// blueprint counts even behind another host; an `a` of three letters gives a null action but keeps
// the link. Images and longer paths stay text.
test.each<[string, string[]]>([
  ['Use `a*b` and **bold** here', ['Use ', '`a*b`', ' and ', '*bold*', ' here']],
  ['a ` lone one, ** and *', ['a ` lone one, ** and *']],
  ['***a**', ['*', '*a*']],
  [`see [it](${link}?a=abcd)!`, ['see ', 'it>abcd', '!']],
  [`[it](https://elsewhere${link}?a=abc)`, ['it>null']],
  [`![it](${link})`, [`![it](${link})`]],
  [`[\`it\`](${link}/more) \`x\``, [`[\`it\`](${link}/more) `, '`x`']],
  ['[[a](b) [c', ['[[a](b) [c']],
])('parts of %j', (text, expected) => {
  expect(shown(inline(text, { cluster }))).toEqual(expected)
})

test.each([
  'javascript:alert(1)',
  link.replace('A.example', 'b.example'),
  `/a.example/blueprints/view/${'a'.repeat(63)}`,
  link.replace('blueprints', 'Blueprints'),
  'https://',
])('%j leads to no blueprint', (target) => {
  expect(blueprintLink(target, cluster)).toBeNull()
})

// Single line breaks join a paragraph. A change between numbers and bullets starts a new list, and
// a fence that is never closed runs to the end of the text.
test.each<[string, string[]]>([
  ['a\r\n  b\n\nc', ['p a b', 'p c']],
  ['1. a\n2) b\n- c\n  * d\ne', ['ol a|b', 'ul c|d', 'p e']],
  ['-x\n#tag\n # y', ['p -x #tag # y']],
  ['a\n## **Plan** now\nb', ['p a', 'p *Plan now*', 'p b']],
  ['a\n```js\n  - x\n\n```\nb\n ```\nrest', ['p a', 'code   - x\n', 'p b', 'code rest']],
  ['**over\nlines**', ['p *over lines*']],
])('blocks of %j', (text, expected) => {
  const blocks = textBlocks(text).map((block) => {
    if (block.type === 'code') return `code ${block.text}`
    if (block.type === 'paragraph') return `p ${shown(block.parts).join('')}`
    return `${block.ordered ? 'ol' : 'ul'} ${block.items.map((parts) => shown(parts).join('')).join('|')}`
  })
  expect(blocks).toEqual(expected)
})

test('a text that grows has the blocks of the whole, however it is cut', () => {
  const piece = fc.constantFrom(
    'a',
    ' ',
    '\n',
    '\r\n',
    '\n\n',
    '- ',
    '1. ',
    '2',
    '.',
    '# ',
    '```',
    '`',
    '**',
    '[',
    '](',
    ')',
  )
  // Each case builds a text from up to 40 marks and cuts it at random places.
  fc.assert(
    fc.property(fc.array(piece, { maxLength: 40 }), fc.array(fc.nat(80)), (pieces, cuts) => {
      const text = pieces.join('')
      const read = createTextReader()
      // The cuts are sorted because the reader expects each text to continue the previous one. A
      // cut beyond the end passes the whole text, so repeated input is covered too.
      for (const cut of cuts.toSorted((one, other) => one - other)) read(text.slice(0, cut))
      expect(read(text)).toEqual(textBlocks(text))
    }),
  )
})

test('blocks that have ended stay the same objects while the text grows', () => {
  const read = createTextReader()
  const before = read('a\n\n- b\n- c')
  const after = read('a\n\n- b\n- c\nd')
  // `toBe` compares identity: the first paragraph must be the very same object, not an equal copy.
  expect(after[0]).toBe(before[0])
  expect(after).toHaveLength(3)
})

// Quadratic work on these takes longer than a test may.
test.each(['[', '[a](', '**a', '`', '](', '- ', '\n', '* ** '])('reads 400,000 times %j at once', (mark) => {
  expect(textBlocks(mark.repeat(400_000)).length).toBeGreaterThanOrEqual(0)
})

test('tells the lines of a change apart', () => {
  const lines = diffLines('--- a/x\n+++ b/x\n@@ -1 +1 @@\n-old\n+new\n same\n')
  // The two file header lines begin with '-' and '+' yet count as context. Six kinds for six lines
  // also show that the final line break adds no empty line.
  expect(lines.map(({ kind }) => kind)).toEqual(['context', 'context', 'hunk', 'removed', 'added', 'context'])
  expect(diffLines('')).toEqual([])
})
