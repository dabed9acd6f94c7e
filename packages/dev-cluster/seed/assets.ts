import type { Cluster } from '../cluster'
import { assetsOf, contentsOf } from '../resources/assets'
import { DAY } from '../store'

/** Sixty files, by the directory they lie in. */
const FILES: Readonly<Record<string, string>> = {
  '/public': 'favicon.svg, robots.txt',
  '/public/portal': 'banner.svg, logo.svg, logo-dark.svg, news.svg, welcome.svg, terms.pdf, privacy.pdf, style.css',
  '/public/products': `spade.svg, fork.svg, rake.svg, hoe.svg, shears.svg, trowel.svg, watering-can.svg, gloves.svg,
    wheelbarrow.svg, pruner.svg, saw.svg, axe.svg, sieve.svg, dibber.svg, twine.svg, knife.svg`,
  '/public/products/manuals': `shears.pdf, pruner.pdf, saw.pdf, wheelbarrow.pdf, care-of-steel.pdf, care-of-wood.pdf,
    warranty.pdf, spare-parts.csv`,
  '/public/mail': 'header.svg, footer.svg, stamp.svg, signature.svg, order.html, invoice.html',
  '/system_assets/imports': `stock-01.csv, stock-02.csv, stock-03.csv, stock-04.csv, prices.csv, customers.csv,
    suppliers.csv, postcodes.csv, returns.csv, catalogue.json`,
  '/system_assets/labels': `return-terms.pdf, label-small.svg, label-large.svg, label-fragile.svg, customs.pdf,
    pallet.pdf, logo.svg, address.txt, carriers.csv, printers.json`,
}

/** Files that were stored more than once. */
const VERSIONS: Readonly<Record<string, number>> = { 'banner.svg': 3, 'prices.csv': 3, 'terms.pdf': 2 }

const TYPES: Readonly<Record<string, [type: string, contentOf: (name: string, color: string) => string]>> = {
  svg: ['image/svg+xml', drawing],
  pdf: ['application/pdf', paper],
  csv: ['text/csv', (name) => `file;line;value\n${name};1;12\n${name};2;40\n`],
  json: ['application/json', (name) => JSON.stringify({ name, lines: [] })],
  txt: ['text/plain', (name) => `${name}\n`],
  css: ['text/css', () => 'body { margin: 0 }\n'],
  html: ['text/html', (name) => `<p>${name}</p>\n`],
}

function drawing(name: string, color: string): string {
  const box = '<svg xmlns="http://www.w3.org/2000/svg" width="320" height="200" viewBox="0 0 320 200">'
  const text = '<text x="160" y="108" text-anchor="middle" font-family="sans-serif" font-size="20" fill="#fff">'
  return `${box}<rect width="320" height="200" rx="12" fill="${color}"/>${text}${name}</text></svg>`
}

/** One page with one line on it; its parts are found by their places in the file. */
function paper(name: string): string {
  const line = `BT /F 18 Tf 40 780 Td (${name}) Tj ET`
  const parts = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
    `<</Length ${line.length}>>stream\n${line}\nendstream`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  ]
  let file = '%PDF-1.4\n'
  const places = parts.map((part, i) => {
    const place = file.length
    file += `${i + 1} 0 obj${part}endobj\n`
    return `${String(place).padStart(10, '0')} 00000 n \n`
  })
  const table = `xref\n0 ${parts.length + 1}\n0000000000 65535 f \n${places.join('')}`
  return `${file}${table}trailer<</Size ${parts.length + 1}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF\n`
}

const COLORS = ['#166534', '#854d0e', '#0f766e', '#9a3412', '#3f6212']

export function seedAssets({ store }: Cluster): void {
  const files = Object.entries(FILES).flatMap(([directory, names]) =>
    names.split(',').map((name) => ({ directory, name: name.trim() })),
  )
  for (const [i, { directory, name }] of files.entries()) {
    const [type, contentOf] = TYPES[name.split('.').at(-1)!]!
    const content = contentOf(name, COLORS[i % COLORS.length]!)
    const path = `${directory}/${name}`
    const version = VERSIONS[name] ?? 1
    const created = store.ago((200 - 3 * i) * DAY)
    assetsOf(store).seed({ name, path, directory, type, size: content.length, version }, { created })
    contentsOf(store).seed({ path, base64: Buffer.from(content).toString('base64') }, { created })
  }
}
