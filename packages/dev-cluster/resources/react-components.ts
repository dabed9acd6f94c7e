import type { Cluster } from '../cluster'
import { collection, type Answer, type Resource } from '../routes'
import type { Store } from '../store'
import { changeBlockType } from './block-types'

export interface ReactComponent {
  name: string
  description?: string
  /** Blocks name a component by it. */
  component_identifier: string
  component_code: string
  component_inpins: { id: string; name: string; type: string }[]
  last_deploy?: number
}

/** A component as pages write it. */
type Written = Partial<ReactComponent> & { inpins?: ReactComponent['component_inpins']; component?: string }

const PATH = '_system/react/components'
export const reactComponentsOf = (store: Store) => store.collection<ReactComponent>('react_components')

/** Components that operators wrote for pages. "lint!" or "build!" in the code has it refused, as by such a tool. */
export const reactComponents: Resource = ({ store }) => {
  const records = reactComponentsOf(store)
  const calls = collection<ReactComponent>({
    path: PATH,
    records,
    writes: 'setting_components_manage',
    accept({ inpins, component, ...more }: Written, _, before) {
      const { name = '', component_inpins = [], component_code = '' } = more
      const word = name.toLowerCase().replace(/[^a-z0-9]+/g, '_')
      const component_identifier = before?.component_identifier ?? `${word}_${records.all().length + 1}`
      const written = { component_inpins: inpins ?? component_inpins, component_code: component ?? component_code }
      return { ...more, name, component_identifier, ...written }
    },
  })

  const built =
    (store: Answer): Answer =>
    (call) => {
      const code = codeIn(call.body)
      const line = code.split('\n').findIndex((text) => text.includes('lint!')) + 1
      const lint_errors = line ? [{ message: 'This does not pass', line, column: 1 }] : []
      const build_error = code.includes('build!') ? 'The component could not be built' : undefined
      if (line || build_error) return { success: false, lint_errors, build_error }
      return { ...(store(call) as object), success: true, lint_errors }
    }
  const [create, change] = [`POST ${PATH}`, `PUT ${PATH}/:guid`] as const
  return { ...calls, [create]: built(calls[create]!), [change]: built(calls[change]!) }
}

function codeIn(body: unknown): string {
  const { component } = (body ?? {}) as Written
  const change = Array.isArray(body) ? body.find((one) => (one as { key?: string } | null)?.key === 'component') : null
  return String(change?.value ?? component ?? '')
}

/** Deploys a component: from now on its blocks have the pins that it was given. */
export function deployReactComponent(cluster: Cluster, guid: string): void {
  const { store } = cluster
  const records = reactComponentsOf(store)
  const component = records.replace(guid, { ...records.get(guid), last_deploy: store.seconds() })
  changeBlockType(cluster, `state_react_${component.component_identifier}`, blockTypeOf(component))
}

const blockTypeOf = ({ name, description, component_inpins }: ReactComponent) => ({
  group: 'state',
  base_group: 'state',
  name,
  text: name,
  info: description,
  in_pins: component_inpins.map(({ id, name: state, type }) => ({ id, type, state, required: false, optional: true })),
  out_pins: [{ id: 'state', type: 'state', state: 'state' }],
})
