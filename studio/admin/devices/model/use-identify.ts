import { onScopeDispose, ref, type Ref } from 'vue'
import { ClusterHome, reasonOf } from './cluster-home'
import { nameOf } from './devices'
import type { Device } from './records'

const SHOWN_MS = 8_000

/** Lets a device make itself known, and says how that went. `hint` follows "<name> was asked to flash." */
export function useIdentify(hint = ''): { note: Ref<string>; identify(device: Device): Promise<void> } {
  const note = ref('')
  let timer: ReturnType<typeof setTimeout> | undefined

  async function identify(device: Device): Promise<void> {
    const name = nameOf(device)
    clearTimeout(timer)
    note.value = `Asking ${name} to flash…`
    const answer = await ClusterHome.identify(device.id).then(
      () => `${name} was asked to flash. ${hint}`.trim(),
      (error: unknown) => `Could not identify ${name}: ${reasonOf(error)}`,
    )
    clearTimeout(timer)
    note.value = answer
    timer = setTimeout(() => (note.value = ''), SHOWN_MS)
  }

  onScopeDispose(() => clearTimeout(timer))
  return { note, identify }
}

export const ASLEEP = 'A battery device that is asleep will not have heard it.'
