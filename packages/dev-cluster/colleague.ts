import type { Block, Blueprint } from './blueprints/records'
import type { Cluster } from './cluster'
import type { UserRecord } from './rights'

const HEARTBEAT = 15_000
const STEP = 60
const STEPS = 50
/** The seconds for which pages believe that a silent window is still there. */
const GONE_AFTER = 30

export interface Colleague {
  user: UserRecord
  websocketId: string
}

/**
 * Ines, who has "Order intake" open whenever the cluster is not quiet, and now and then moves her pointer to another
 * block. `tell` takes what her window sends. The answer says whether she is in a blueprint, and since when silent.
 */
export function inviteInes(
  { store, users, traffic }: Pick<Cluster, 'store' | 'users' | 'traffic'>,
  tell: (blueprint: string, who: Colleague, message: object) => void,
) {
  const blueprints = store.collection<Blueprint>('blueprints')
  const blocks = store.collection<Block>('blueprintactions')
  const place = () => blueprints.all().find(({ title }) => title === 'Order intake')?._meta.guid
  const ines = (): Colleague | undefined => {
    const user = users.all().find(({ username }) => username === 'ines')
    return user && { user, websocketId: 'dev-ines' }
  }
  const say = (message: object) => {
    const [blueprint, who] = [place(), ines()]
    if (!blueprint || !who) return
    seen = store.seconds()
    tell(blueprint, who, message)
  }
  let seen = -Infinity

  traffic.every(
    () => (store.seconds() - seen > GONE_AFTER ? STEP : HEARTBEAT),
    () => say({ heartbeat: true }),
  )

  let mouse = { x: 50_000, y: 50_000 }
  let way: { x: number; y: number }[] = []
  traffic.every(
    () => (way.length > 0 ? STEP : 5_000 + Math.random() * 15_000),
    () => {
      if (way.length === 0) way = wayTo(mouse, placesIn(place()))
      mouse = way.shift() ?? mouse
      say({ mouse, left: mouse.x - 800, top: mouse.y - 500, width: 1600, height: 1000, dragging: false, agent: false })
    },
  )
  const placesIn = (blueprint?: string) =>
    blocks.all().flatMap(({ blueprint_guid, position }) => (blueprint_guid === blueprint && position ? [position] : []))

  return (blueprint: string) =>
    blueprint === place() && store.seconds() - seen <= GONE_AFTER ? { who: ines()!, updated: seen } : null
}

/** The way of a pointer to one of the places. It is slow at both ends, as a hand moves. */
function wayTo(from: { x: number; y: number }, places: readonly (readonly [top: number, left: number])[]) {
  const place = places[Math.floor(Math.random() * places.length)]
  if (!place) return []
  const [y, x] = [place[0] + 60, place[1] + 120]
  return Array.from({ length: STEPS }, (_, i) => {
    const share = (1 - Math.cos((Math.PI * (i + 1)) / STEPS)) / 2
    return { x: Math.round(from.x + (x - from.x) * share), y: Math.round(from.y + (y - from.y) * share) }
  })
}
