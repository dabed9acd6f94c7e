// node scripts/world-map.mjs draws static/world-map.svg: one element for each country, with its code in `cc`.
import { writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { geoCentroid, geoDistance, geoNaturalEarth1, geoPath } from 'd3-geo'
import codes from 'i18n-iso-countries'
import { feature } from 'topojson-client'
import {
  filter,
  filterWeight,
  presimplify,
  simplify,
  sphericalRingArea,
  sphericalTriangleArea,
} from 'topojson-simplify'
import { root } from './setup.mjs'

const WIDTH = 940
/** Countries without any piece as large as this get a dot. */
const SMALL = 4
/** Countries that the atlas draws with another one, or without a number. */
const NAMED = { Kosovo: 'xk', 'N. Cyprus': 'cy', Somaliland: 'so', 'Indian Ocean Ter.': 'cx' }
/** Parts with a code of their own: each piece of the country belongs to the nearest of these places. */
const PARTS = {
  cx: { cx: [105.6, -10.5], cc: [96.8, -12.2] },
  fr: { fr: [2, 47], gf: [-53, 4], gp: [-61.5, 16.2], mq: [-61, 14.6], re: [55.5, -21.1], yt: [45.2, -12.8] },
  nl: { nl: [5, 52], bq: [-68.3, 12.2] },
  no: { no: [15, 68], sj: [18, 79] },
}

const atlas = createRequire(import.meta.url)('world-atlas/countries-50m.json')

/** The area, in steradians, that a corner must cover to stay. Some 17,000 points do. */
const DETAIL = 6e-6
const weighed = presimplify(atlas, sphericalTriangleArea)
const simple = simplify(weighed, DETAIL)
const drawn = filter(simple, filterWeight(simple, DETAIL, sphericalRingArea))

/** The polygons of each country by its code. */
function countriesOf(topology) {
  const found = new Map()
  for (const { id, properties, geometry } of feature(topology, topology.objects.countries).features) {
    const code = NAMED[properties.name] ?? codes.numericToAlpha2(id)?.toLowerCase()
    if (!code || code === 'aq' || !geometry) continue
    for (const polygon of geometry.type === 'Polygon' ? [geometry.coordinates] : geometry.coordinates) {
      const part = partOf(code, polygon)
      found.set(part, [...(found.get(part) ?? []), polygon])
    }
  }
  return found
}

function partOf(code, coordinates) {
  const centre = geoCentroid({ type: 'Polygon', coordinates })
  const parts = Object.entries(PARTS[code] ?? { [code]: centre })
  return parts.toSorted(([, a], [, b]) => geoDistance(a, centre) - geoDistance(b, centre))[0][0]
}

const shapeOf = (coordinates) => ({ type: 'MultiPolygon', coordinates })

const whole = countriesOf(atlas)
const simplified = countriesOf(drawn)
const world = { type: 'GeometryCollection', geometries: [...whole.values()].map(shapeOf) }
// Turned so that the edge of the drawing runs between Siberia and Alaska.
const projection = geoNaturalEarth1().rotate([-11, 0]).fitWidth(WIDTH, world)
const path = geoPath(projection).digits(2)
const height = Math.ceil(path.bounds(world)[1][1])

const sizeOf = (coordinates) => {
  const [[left, top], [right, bottom]] = path.bounds({ type: 'Polygon', coordinates })
  return Math.max(right - left, bottom - top)
}
const largestOf = (polygons) => polygons.toSorted((a, b) => sizeOf(b) - sizeOf(a))[0]

const [countries, dots] = [[], []]
// Where dots touch, the larger country lies on top.
const bySize = [...whole].toSorted(([, a], [, b]) => sizeOf(largestOf(a)) - sizeOf(largestOf(b)))
for (const [code, polygons] of bySize) {
  const largest = largestOf(polygons)
  if (sizeOf(largest) >= SMALL) {
    countries.push(`<path cc="${code}" d="${path(shapeOf(simplified.get(code)))}"/>`)
  } else {
    const [x, y] = path.centroid(shapeOf([largest])).map((value) => value.toFixed(2))
    dots.push(`<g cc="${code}"><path d="${path(shapeOf(polygons))}"/><circle cx="${x}" cy="${y}" r="1.2"/></g>`)
  }
}

const file = join(root, 'static/world-map.svg')
const head = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${WIDTH} ${height}">`
writeFileSync(file, [head, '<!-- Drawn by scripts/world-map.mjs -->', ...countries, ...dots, '</svg>', ''].join('\n'))
console.log(`${countries.length} countries and ${dots.length} with a dot`)
