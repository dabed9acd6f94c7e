import { refusalOf, type Refusal } from '#components/form/refusal'
import { reactive, watch } from 'vue'
import { ClusterHome } from '../model/cluster-home'
import type { Value } from '../model/records'

export type Command = readonly [capability: string, value: Value]

/** The commands of one action at a control. After a refusal the rest of them is not sent. */
interface Deed {
  to: string
  commands: readonly Command[]
}

/** Sends commands to a device one after another, the newest last. So the device ends as the operator left it. */
export function useCommands(id: () => string) {
  let waiting: Deed[] = []

  async function deliver({ to, commands: wanted }: Deed): Promise<void> {
    try {
      for (const [capability, value] of wanted) await ClusterHome.command(to, capability, value)
    } catch (error) {
      if (to === id()) commands.refusal = refusalOf(error)
    }
  }

  async function deliverAll(): Promise<void> {
    commands.isBusy = true
    for (let next = waiting.shift(); next; next = waiting.shift()) await deliver(next)
    commands.isBusy = false
  }

  const commands = reactive({
    isBusy: false,
    refusal: null as Refusal | null,
    send(wanted: readonly Command[]): void {
      const to = id()
      const isSaidAnew = (deed: Deed) =>
        deed.to === to && deed.commands.every(([capability]) => wanted.some(([newer]) => newer === capability))
      commands.refusal = null
      waiting = [...waiting.filter((deed) => !isSaidAnew(deed)), { to, commands: wanted }]
      if (!commands.isBusy) void deliverAll()
    },
  })
  watch(id, () => (commands.refusal = null))
  return commands
}

export type Commands = ReturnType<typeof useCommands>
