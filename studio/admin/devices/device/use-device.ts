import { useRecord } from '#components/reading/use-record'
import { followChannel, untilHeard } from '#core/cluster/channels'
import { computed, reactive, shallowRef, watch } from 'vue'
import { ClusterHome } from '../model/cluster-home'
import { reportFrom, type Device, type DeviceReport } from '../model/records'
import { useGlow } from '../model/use-glow'

const MOST_REPORTS = 200
const LIT_MS = 1_200

/** A device as it is now, with the reports that came since the page was opened. */
export function useDevice(id: () => string) {
  const channelOf = (of: string) => `homeassistdevices:updates:${of}`
  /** The device as it was last read or reported. */
  const device = shallowRef<Device | null>(null)
  const reports = shallowRef<readonly DeviceReport[]>([])
  const hasHomeAutomation = shallowRef(true)
  const tiles = useGlow(LIT_MS)

  function leave(): void {
    device.value = null
    reports.value = []
  }
  watch(id, leave, { flush: 'sync' })
  followChannel(() => id() && channelOf(id()), {
    hear(broadcast) {
      const report = reportFrom(broadcast)
      if (report?.device.id !== id()) return
      device.value = report.device
      // The device has only now been found.
      if (isNotFound.value) void record.load()
      if (!report.capability) return
      reports.value = [report, ...reports.value].slice(0, MOST_REPORTS)
      tiles.light(report.capability)
    },
  })

  async function read(of: string): Promise<Device> {
    hasHomeAutomation.value = await ClusterHome.isThere()
    await untilHeard(channelOf(of))
    const before = device.value
    const answer = await ClusterHome.device(of)
    return device.value && device.value !== before ? device.value : answer
  }
  /** Holds only what was read. A refusal stands until the record changes, and a thermometer reports every minute. */
  const record = useRecord({ path: id, read })
  const isNotFound = computed(() => /not.?found/i.test(String(record.error)))
  watch(
    () => record.value,
    (value) => (device.value = value),
    { flush: 'sync' },
  )

  return reactive({
    device,
    reports,
    isLit: tiles.isLit,
    hasHomeAutomation,
    isNotFound,
    record,
  })
}
