import { changeOf, type Change } from '../../blueprints/changes'
import type { Block, BlockFields, Blueprint } from '../../blueprints/records'
import type { Cluster } from '../../cluster'
import { fullName, personOf } from '../../rights'
import { STATE_PAGE } from '../../resources/template-defaults'
import { templatesOf } from '../../resources/templates'
import { DAY, HOUR, MINUTE } from '../../store'
import { INCIDENT, incidentStart } from '../incident'
import { blueprintOf, type FunctionRef, type Made, type Target } from './generator'
import { CAUSE, historyOf, oldChanges } from './history'
import { infoOf, seedLibrary } from './library'
import { PLANS, type Plan } from './plans'

/** The second cluster holds the flows that work for the shop; the first one also those that only show something. */
const LIVE = new Set(['Shared functions', 'Order intake', 'Invoice mail'])

/** Every start makes the same blocks, so a reset takes those of the last one, with their hashes. */
const made = new Map<string, Made & { hashes: Map<string, string> }>()

export function seedBlueprints(cluster: Cluster): void {
  const { store, profile, users } = cluster
  const library = {
    ...seedLibrary(cluster),
    functions: new Map<string, FunctionRef>(),
    targets: new Map<string, Target>(),
  }
  const blueprints = store.collection<Blueprint>('blueprints')
  const blocks = store.collection<Block>('blueprintactions')
  const changes = store.collection<Change>('blueprintchanges')
  const people = users.all().filter(({ permissions_group = '' }) => ['admin', 'developer'].includes(permissions_group))
  const robin = people[0]!

  function seedBlueprint(plan: Plan): void {
    const { title, namespace, inactive = false, removed, age, tags = [], by = {} } = plan
    const random = store.random(`blueprint ${title}`)
    const guid = random.guid()
    const active = !inactive
    const key = `${store.seed}/${title}`
    const home = { guid, title, namespace, active }
    if (!made.has(key)) made.set(key, { ...blueprintOf(plan, home, library, random), hashes: new Map() })
    const { blocks: all, functions, targets, hashes } = made.get(key)!
    for (const [name, ref] of functions) library.functions.set(name, ref)
    for (const [name, target] of targets) library.targets.set(name, target)

    const created = store.ago(age[0] * DAY)
    const minutes = age[1] > 0 ? store.random(`time ${title}`).int(20, 560) : 20
    const hasIncident = title === INCIDENT.blueprint
    const updated = hasIncident ? incidentStart(store) : store.ago(age[1] * DAY + minutes * MINUTE)
    for (const [block, { draft, ...fields }] of all) {
      const unsaved = draft ? { unsaved: { ...fields, ...(draft as BlockFields) } } : {}
      const meta = { guid: block, created, updated, update_hash: hashes.get(block) }
      const stored = blocks.seed({ ...fields, blueprint_guid: guid, blueprint_title: title, ...unsaved }, meta)
      hashes.set(block, stored._meta.update_hash)
    }

    const past = store.random(`history ${title}`)
    const made_by = { type: 'created', changes_id: past.hex(16), deployed: true } as const
    changes.seed(changeOf({ guid, title }, robin, made_by), { created })
    const times = Array.from({ length: plan.saves }, (_, i) =>
      Math.round(created + ((updated - created) * (i + 1)) / plan.saves),
    )
    historyOf(all, times, past, hasIncident ? CAUSE.past : undefined).forEach((save, i) => {
      const isLast = i === times.length - 1
      const isCause = isLast && hasIncident
      const author = people.find(({ firstname = '', username }) =>
        isCause ? username === INCIDENT.savedBy : firstname === Object.keys(by)[i % 2],
      )
      if (plan.bare) save.noticeable_changes!.push(...oldChanges(all))
      const change = { ...save, deployed: !isLast, ...(isCause && { message: CAUSE.message }) }
      changes.seed(changeOf({ guid, title }, author ?? robin, change), { created: times[i] })
    })

    blueprints.seed(
      {
        title,
        namespace,
        short_id: past.hex(8),
        active,
        ...(removed !== undefined && { in_trash: true }),
        ...(!plan.bare && { info: infoOf([...all.values()]) }),
        ...(profile.info.flags.has_bp_deploy && { last_deploy: updated - DAY }),
        tags: tags.map((tag) => library.tags.get(tag)!),
        created_by: { user: personOf(robin), user_guid: robin._meta.guid },
        user_contribution: Object.entries(by).map(([firstname, percentage]) => ({ firstname, percentage })),
      },
      { guid, created, updated, removed: removed === undefined ? 0 : store.ago(removed * HOUR) },
    )
  }

  for (const plan of PLANS) if (!profile.info.production || LIVE.has(plan.title)) seedBlueprint(plan)

  seedDefaults(cluster, library.functions)

  const activity = store.collection('blueprintactivity')
  for (const person of people) {
    const own = changes.all().filter(({ created_by }) => created_by.user_guid === person._meta.guid)
    const last = new Map(own.map((change) => [change.blueprint_guid, change]))
    const seen = [...last.values()]
      .filter((change) => change._meta.created > store.ago(14 * DAY))
      .sort((a, b) => b._meta.created - a._meta.created)
      .map((change) => ({
        guid: change.blueprint_guid,
        title: change.blueprint_title,
        last_time: change._meta.created,
      }))
    if (seen.length === 0) continue
    const updated = Math.max(...seen.map(({ last_time }) => last_time))
    activity.seed({ user_guid: person._meta.guid, name: fullName(person), blueprints: seen }, { updated })
  }
}

/** A template whose page calls a function, unless a block gives it another one. */
function seedDefaults({ store }: Cluster, functions: ReadonlyMap<string, FunctionRef>): void {
  const { _meta, event, blueprint_guid } = functions.get('format_amount')!
  const called = { default_function_guid: _meta.guid, default_function_name: event }
  templatesOf(store).seed(
    {
      name: 'Order page',
      type: 'uistate',
      login: false,
      stylesheet: '',
      script: '',
      csp: {},
      html: STATE_PAGE.replace('</main>', '<p>{{{ inpins.amount }}} {{ inpins.note }}</p></main>'),
      in_pins: [
        { id: 'title', type: 'value', default_value: 'Your order' },
        { id: 'amount', type: 'function', ...called, default_function_bp_guid: blueprint_guid },
      ],
    },
    { created: store.ago(40 * DAY) },
  )
}
