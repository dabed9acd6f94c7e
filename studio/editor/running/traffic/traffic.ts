import { Logger } from '#core/events/logger'
import { isObject, messageOf } from '#libs/values'
import { defineAsyncComponent, shallowReactive } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { isMissingEndpoint } from '../../ground/refusal-code'
import { createLifetime } from '#core/events/lifetime'
import { readBuckets, readEvent, type Bucket, type ReplayEvent } from './replay-event'

export interface TrafficOptions extends Pick<
  Foundation,
  'cluster' | 'hub' | 'isReadOnly' | 'notify' | 'panels' | 'state'
> {
  /** Runs a recorded request again on the canvas. Answers its effects outside of the canvas. */
  replayEvent(id: string): Promise<string | null>
}

export const PERIODS = [1, 3, 12, 24] as const
export type Period = (typeof PERIODS)[number]

const MOST = 200
const LIMIT = 100
const ACTIVITY_HOURS = 48

const log = new Logger('Blueprint Traffic')

/** Lists the requests that reached the open blueprint, shows their details and runs them again. */
export function createTraffic({ cluster, hub, isReadOnly, notify, panels, state, replayEvent }: TrafficOptions) {
  const lifetime = createLifetime()
  const traffic = shallowReactive({
    active: false,
    loading: false,
    hours: 3 as Period,
    /** The requests, newest first. */
    events: [] as readonly ReplayEvent[],
    buckets: [] as readonly Bucket[],
    /** The reason why there is no list. */
    failure: null as { isUnsupported: boolean; reason: string } | null,
    detail: null as { event: ReplayEvent | null; error: string } | null,
    replaying: '',
    /** The effects of the last replay outside of the canvas, with the id of its request. */
    note: { id: '', text: '' },
  })
  const guid = () => encodeURIComponent(state.blueprint!._meta.guid)
  /** Numbers of the last questions. Answers to earlier ones are ignored. */
  const asked = { list: 0, activity: 0, detail: 0 }

  async function loadEvents(): Promise<void> {
    const own = ++asked.list
    traffic.loading = true
    let events: readonly ReplayEvent[] = []
    let failure: typeof traffic.failure = null
    try {
      const query = { hours: traffic.hours, limit: LIMIT }
      const answer = await cluster.request('GET', `blueprintactions/replay-events/${guid()}`, { query })
      const list = isObject(answer) && Array.isArray(answer.events) ? answer.events : []
      events = list.flatMap((record) => readEvent(record) ?? []).slice(0, MOST)
    } catch (error) {
      log.warn('Could not load replay events', messageOf(error))
      failure = { isUnsupported: isMissingEndpoint(error), reason: messageOf(error) }
    }
    if (own === asked.list) Object.assign(traffic, { events, failure, loading: false })
  }

  async function loadActivity(): Promise<void> {
    const own = ++asked.activity
    let buckets: readonly Bucket[] = []
    try {
      const query = { hours: ACTIVITY_HOURS }
      buckets = readBuckets(await cluster.request('GET', `blueprintactions/activity/${guid()}`, { query }))
    } catch (error) {
      log.warn('Could not load replay activity', messageOf(error))
    }
    if (own === asked.activity) traffic.buckets = buckets
  }

  function load(): void {
    traffic.failure = null
    void loadEvents()
    void loadActivity()
  }

  function toggle(): void {
    if (!state.blueprint) return
    traffic.active = !traffic.active
    if (traffic.active) load()
  }
  lifetime.follow(hub, 'bp:traffic:toggle', toggle)

  function closeDetail(): void {
    asked.detail++
    traffic.detail = null
  }

  panels.push({
    component: defineAsyncComponent(() => import('./TrafficPanel.vue')),
    shown: () => traffic.active && state.blueprint,
  })

  return {
    traffic,
    load,
    toggle,
    closeDetail,

    choosePeriod(hours: Period): void {
      if (hours === traffic.hours) return
      traffic.hours = hours
      void loadEvents()
    },

    /** Takes a new request from a broadcast on the panel's channel. */
    take(item: { data?: unknown; message?: unknown }): void {
      const event = readEvent(item.data ?? item.message)
      if (!event) return
      const isListed = traffic.events.some(({ id }) => id === event.id)
      traffic.events = isListed
        ? traffic.events.map((one) => (one.id === event.id ? event : one))
        : [event, ...traffic.events].slice(0, MOST)
    },

    async openDetail(row: ReplayEvent): Promise<void> {
      const own = ++asked.detail
      traffic.detail = { event: null, error: '' }
      let detail: typeof traffic.detail
      try {
        const path = `blueprintactions/replay-events/${guid()}/${encodeURIComponent(row.id)}`
        const event = readEvent(await cluster.request('GET', path))
        detail = event ? { event, error: '' } : { event: row, error: 'Could not load this request.' }
      } catch (error) {
        log.warn('Could not load replay event', messageOf(error))
        detail = { event: row, error: messageOf(error) || 'Could not load this request.' }
      }
      if (own === asked.detail) traffic.detail = detail
    },

    async replay({ id, method, path }: ReplayEvent): Promise<void> {
      if (traffic.replaying || isReadOnly.value) return
      closeDetail()
      Object.assign(traffic, { replaying: id, note: { id, text: '' } })
      try {
        traffic.note = { id, text: (await replayEvent(id)) ?? '' }
        notify({ title: 'Replayed', text: `${method} ${path}`, tone: 'green', seconds: 5 })
      } catch (error) {
        log.error('Replay failed', messageOf(error))
        traffic.note = { id: '', text: '' }
        notify({ title: 'Replay failed', text: messageOf(error), tone: 'red', seconds: 5 })
      }
      traffic.replaying = ''
    },

    dispose: lifetime.dispose,
  }
}

export type Traffic = ReturnType<typeof createTraffic>
