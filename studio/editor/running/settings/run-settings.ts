import { Logger } from '#core/events/logger'
import type { UserRecord } from '#core/session/auth'
import { isObject, messageOf } from '#libs/values'
import { shallowReactive } from 'vue'
import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import { PIN } from '../values/value-sets'
import type { ExecutionMode } from './execution-modes'

/** Types of blocks from which a run can start. */
const START_TYPES: ReadonlySet<string> = new Set([
  'storage_event',
  'uicomponent_page',
  'schedule_repeating_event',
  'email_event',
  'state_page',
  'web_page',
  'web_action',
  'trigger_function',
  'trigger_custom_function',
  'state_trigger_custom_function',
])

export interface RunSettingsOptions extends Pick<Foundation, 'blocks' | 'state'> {
  storage: Pick<Storage, 'getItem' | 'setItem'>
}

const log = new Logger('BlueprintView')

/** The settings of the next run: its start block, its test values, its mode, the node that runs it and the user. */
export function createRunSettings({ blocks, state, storage }: RunSettingsOptions) {
  const settings = shallowReactive({
    simType: 'simulation' as ExecutionMode,
    /** The host of a node of the cluster. Empty for the one to which this window is connected. */
    targetNodeIp: '',
    /** The user in whose name the blueprint runs. Null for the operator. */
    simulatingUser: null as UserRecord | null,
    /** Test values as JSON text, by "<block guid>_pin_out_<pin id>". */
    simdata: {} as Readonly<Record<string, string>>,
    startGuid: '',
  })
  const keyOf = (name: string) => `blueprint:${state.blueprint?._meta.guid}:${name}`

  /** Stores a setting. If the storage is full, it lasts as long as the window. */
  function keep(name: string, text: string): void {
    try {
      storage.setItem(keyOf(name), text)
    } catch (error) {
      log.warn('Not kept for the next time:', name, messageOf(error))
    }
  }

  /** The block from which runs start. Undefined if it was removed. */
  function activeSimulationAction(): ActionRecord | undefined {
    const start = blocks.records.get(settings.startGuid)
    return start?.is_removed ? undefined : start
  }

  return {
    settings,
    activeSimulationAction,

    getSimLocal(): void {
      if (!state.blueprint) return
      settings.simdata = {}
      try {
        const stored: unknown = JSON.parse(storage.getItem(keyOf('simdata')) ?? '{}')
        const texts = isObject(stored) ? Object.entries(stored).filter(([, text]) => typeof text === 'string') : []
        settings.simdata = Object.fromEntries(texts) as Record<string, string>
      } catch (error) {
        log.warn('The test values of this blueprint are unreadable:', messageOf(error))
      }
      const remembered = storage.getItem(keyOf('activesimulation')) ?? ''
      if (!activeSimulationAction() && blocks.records.has(remembered)) settings.startGuid = remembered
    },

    updateSimLocal(key?: string, text = ''): void {
      if (!state.blueprint) return
      if (key) settings.simdata = { ...settings.simdata, [key]: text }
      keep('simdata', JSON.stringify(settings.simdata))
    },

    useForSimulation({ _meta }: ActionRecord): void {
      if (!blocks.records.has(_meta.guid)) return
      settings.startGuid = _meta.guid
      keep('activesimulation', _meta.guid)
    },

    /** The start block. If none was chosen, it is the only block that can start a run, if there is just one. */
    checkSimulating(): ActionRecord | undefined {
      const chosen = activeSimulationAction()
      if (chosen) return chosen
      const starts = [...blocks.records.values()].filter(({ type, is_removed }) => !is_removed && START_TYPES.has(type))
      if (starts.length === 1) settings.startGuid = starts[0]!._meta.guid
      return activeSimulationAction()
    },

    setSimType: (mode: ExecutionMode): void => void (settings.simType = mode),
    setTargetNodeIp: (host = ''): void => void (settings.targetNodeIp = host),
    setSimulationUser: (user: UserRecord | null): void => void (settings.simulatingUser = user),

    /** The body of the request for a run. */
    runRequest({ _meta }: ActionRecord) {
      const { simdata, simulatingUser, targetNodeIp } = settings
      return {
        simulation_user: simulatingUser?._meta?.guid ?? null,
        action_guids: [_meta.guid],
        simulating_body: testValues(simdata, _meta.guid),
        ...(targetNodeIp && { target_node_ip: targetNodeIp }),
      }
    },
  }
}

export type RunSettings = ReturnType<typeof createRunSettings>

/** The test values for the start block's pins. Texts that are no valid JSON are left out. */
export function testValues(simdata: Readonly<Record<string, string>>, guid: string): Record<string, unknown> {
  const values: Record<string, unknown> = {}
  for (const [key, text] of Object.entries(simdata)) {
    if (!key.startsWith(guid + PIN) || !text.trim()) continue
    try {
      values[key] = JSON.parse(text)
    } catch (error) {
      log.error('Error during simulation', key, messageOf(error))
    }
  }
  return values
}
