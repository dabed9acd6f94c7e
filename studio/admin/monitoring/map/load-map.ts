/** The map of the world: an element for each country, with its code in `cc`. */
export async function loadMapSvg(): Promise<SVGSVGElement> {
  const answer = await fetch('/static/world-map.svg')
  if (!answer.ok) throw new Error(`SVG fetch returned ${answer.status}`)
  const { documentElement } = new DOMParser().parseFromString(await answer.text(), 'image/svg+xml')
  // A file that is missing is answered with the start page.
  if (documentElement.localName !== 'svg') throw new Error('The file holds no drawing')
  return documentElement as unknown as SVGSVGElement
}
