import { computed, reactive, ref } from 'vue'
import { ClusterHome, reasonOf } from '../model/cluster-home'
import { countsOf, nameOf } from '../model/devices'
import type { Device } from '../model/records'
import type { Home } from '../model/use-home'

/** Puts devices into service, one by one or all that are ticked. */
export function useAdoption(home: Home) {
  /** The ids of the ticked devices. Those that the filter hides are neither counted nor sent. */
  const ticked = reactive(new Set<string>())
  const inWork = reactive(new Set<string>())
  /** The rooms typed on the cards, by device. */
  const rooms = reactive<Record<string, string>>({})
  const adapter = ref('')
  const room = ref('')
  const isAdoptingAll = ref(false)
  const failure = ref('')

  const visible = computed(() =>
    adapter.value ? home.unadopted.filter((device) => device.adapter === adapter.value) : home.unadopted,
  )
  const chosen = computed(() => visible.value.flatMap(({ id }) => (ticked.has(id) ? id : [])))
  const isAllChosen = computed(() => visible.value.length > 0 && chosen.value.length === visible.value.length)
  /** The adapters with the number of their devices. The chosen one stays when its last device has gone. */
  const adapters = computed(() => {
    const counts = countsOf(home.unadopted.flatMap((device) => device.adapter || []))
    const isOffered = !adapter.value || counts.some(([name]) => name === adapter.value)
    return isOffered ? counts : [...counts, [adapter.value, 0] as const]
  })

  /** Does something, and shows its failure until the next attempt. `what` names it, as "Pairing". */
  async function attempt(what: string, act: () => Promise<unknown>): Promise<void> {
    failure.value = ''
    try {
      await act()
    } catch (error) {
      failure.value = `${what} failed: ${reasonOf(error)}`
    }
  }

  /** Puts a device's name in place of its id at the beginning of a text: the operator knows the name. */
  function named(text: string): string {
    const device = home.devices.find(({ id }) => text.startsWith(id))
    return device ? nameOf(device) + text.slice(device.id.length) : text
  }

  return reactive({
    visible,
    adapter,
    adapters,
    chosen,
    isAllChosen,
    rooms,
    room,
    isAdoptingAll,
    failure,
    attempt,
    isTicked: (id: string) => ticked.has(id),
    isInWork: (id: string) => inWork.has(id),

    tick(id: string, isOn: boolean): void {
      if (isOn) ticked.add(id)
      else ticked.delete(id)
    },
    toggleAll(): void {
      const isOn = !isAllChosen.value
      for (const { id } of visible.value) this.tick(id, isOn)
    },

    async adoptChosen(): Promise<void> {
      if (isAdoptingAll.value || chosen.value.length === 0) return
      isAdoptingAll.value = true
      await attempt('Adopting', async () => {
        const failed = await ClusterHome.adoptAll(chosen.value, room.value.trim())
        failure.value = failed.map(named).join('; ')
        ticked.clear()
        room.value = ''
        await home.load()
      })
      isAdoptingAll.value = false
    },

    async adopt(device: Device): Promise<void> {
      const { id } = device
      if (inWork.has(id)) return
      inWork.add(id)
      await attempt(`Adopting ${nameOf(device)}`, async () => {
        await ClusterHome.adopt(id, (rooms[id] ?? '').trim())
        await home.load()
      })
      inWork.delete(id)
    },
  })
}
