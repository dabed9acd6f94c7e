import { followChannel, untilHeard } from '#core/cluster/channels'
import { useEvent } from '#core/events/eventhub'
import { computed, onScopeDispose, reactive, ref, shallowReactive, shallowRef } from 'vue'
import { ClusterHome } from './cluster-home'
import { alertGroups, roomGroups, type AlertGroup, type RoomGroup } from './devices'
import { useGlow } from './use-glow'
import { reportFrom, type Adapter, type Device, type DeviceReport } from './records'

const CHANNEL = 'homeassistdevices:updates:all'
const RECENT_MS = 2_500

export interface Home {
  /** Null until it is known. */
  hasHomeAutomation: boolean | null
  /** All devices in the cluster's order, adopted or not. */
  devices: readonly Device[]
  adapters: readonly Adapter[]
  adopted: readonly Device[]
  unadopted: readonly Device[]
  /** The alerts of the adopted devices. */
  alerts: readonly AlertGroup[]
  /** The number of alerts. A device that is away and low on battery counts twice. */
  alertCount: number
  connectedAdapters: readonly Adapter[]
  /** The rooms of the adopted devices. */
  rooms: readonly RoomGroup[]

  /** The progress of reading: a `ReadingView`, as `LoadFailure` shows it. */
  value: null
  isLoading: boolean
  wasRead: boolean
  error: unknown
  /** Can the devices be counted? An empty list says nothing once it could not be read again. */
  isCounted: boolean
  /** Reads everything again. If a reading is going on, one more follows, however often somebody asks. */
  load(): Promise<void>
  /** Has the device just reported another value than before? */
  isRecent(id: string): boolean
}

/**
 * All devices of the window's cluster for as long as the component lives. They are read once and then follow what the
 * devices report; `onReport` hears each report of a device that is in the list. `HomeState` shows what there is instead
 * while nothing was read.
 */
export function useHome({ onReport }: { onReport?(report: DeviceReport): void } = {}): Home {
  const devices = shallowRef<readonly Device[]>([])
  const adapters = shallowRef<readonly Adapter[]>([])
  const hasHomeAutomation = ref<boolean | null>(null)
  const channel = ref('')
  const progress = shallowReactive({ isLoading: false, wasRead: false, error: null as unknown })

  /** The devices that have reported while the list was on its way. They are newer than the answer. */
  const heard = new Map<string, Device>()
  let reading: Promise<void> | null = null
  let isWanted = false
  let isGone = false

  async function read(): Promise<void> {
    hasHomeAutomation.value = await ClusterHome.isThere()
    if (!hasHomeAutomation.value || isGone) return
    channel.value = CHANNEL
    await untilHeard(CHANNEL)
    heard.clear()
    const [connected, listed] = await Promise.all([ClusterHome.adapters(), ClusterHome.devices()])
    if (isGone) return
    adapters.value = connected
    devices.value = listed.map((device) => heard.get(device.id) ?? device)
    const known = new Set(listed.map(({ id }) => id))
    isWanted ||= [...heard.keys()].some((id) => !known.has(id))
  }

  async function readWhileWanted(): Promise<void> {
    progress.isLoading = true
    while (isWanted) {
      isWanted = false
      try {
        await read()
        Object.assign(progress, { wasRead: true, error: null })
      } catch (error) {
        progress.error = error
      }
    }
    progress.isLoading = false
    reading = null
  }

  function load(): Promise<void> {
    isWanted = true
    return (reading ??= readWhileWanted())
  }

  const recent = useGlow(RECENT_MS)

  function take(report: DeviceReport): void {
    const { device, changed } = report
    if (reading) heard.set(device.id, device)
    const at = devices.value.findIndex(({ id }) => id === device.id)
    if (at < 0) {
      // Before the first answer every device is unknown, and the answer will have it.
      if (!reading && progress.wasRead) void load()
      return
    }
    devices.value = devices.value.with(at, device)
    if (changed) recent.light(device.id)
    onReport?.(report)
  }

  followChannel(channel, {
    hear(broadcast) {
      const report = reportFrom(broadcast)
      if (report) take(report)
    },
  })
  // Reports that came without a connection are lost, so everything is read again.
  useEvent('site:online', () => void ((progress.wasRead || progress.error) && load()))
  onScopeDispose(() => (isGone = true))
  void load()

  const adopted = computed(() => devices.value.filter((device) => device.adopted))
  const alerts = computed(() => alertGroups(adopted.value))
  return reactive({
    hasHomeAutomation,
    devices,
    adapters,
    adopted,
    unadopted: computed(() => devices.value.filter((device) => !device.adopted)),
    alerts,
    alertCount: computed(() => alerts.value.reduce((sum, group) => sum + group.devices.length, 0)),
    connectedAdapters: computed(() => adapters.value.filter(({ connected }) => connected)),
    rooms: computed(() => roomGroups(adopted.value)),
    value: null,
    isLoading: computed(() => progress.isLoading),
    wasRead: computed(() => progress.wasRead),
    error: computed(() => progress.error),
    isCounted: computed(() => progress.wasRead && (!progress.error || devices.value.length > 0)),
    load,
    isRecent: recent.isLit,
  }) as Home
}
