import type { Cluster } from '../cluster'
import { reactComponentsOf } from '../resources/react-components'
import { DAY } from '../store'

const code = (inner: string) => `const { useState } = React

export default function CustomComponent({ children, uiattributes, uiclass, uistyle, title }) {
  const [open, setOpen] = useState(false)
  return (
    <div {...uiattributes} className={uiclass} style={uistyle} onClick={() => setOpen(!open)}>
      ${inner}
    </div>
  )
}
`

export function seedReactComponents({ store }: Cluster): void {
  const records = reactComponentsOf(store)
  const title = { id: 'title', name: 'Title', type: 'value' }
  records.seed(
    {
      name: 'OrderOverview',
      description: 'The last orders of a customer, folded up until they are pressed.',
      component_identifier: 'order_overview',
      component_code: code('{title} {open && children}'),
      component_inpins: [title, { id: 'orders', name: 'Orders', type: 'array' }],
      last_deploy: store.ago(20 * DAY),
    },
    { created: store.ago(90 * DAY), updated: store.ago(20 * DAY) },
  )
  records.seed(
    {
      name: 'StockChart',
      description: 'How much of a product was there over the last weeks.',
      component_identifier: 'stock_chart',
      component_code: code('{title}'),
      component_inpins: [title, { id: 'weeks', name: 'Weeks', type: 'number' }],
    },
    { created: store.ago(8 * DAY) },
  )
}
