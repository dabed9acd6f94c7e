import type { Blueprint } from '../blueprints/records'
import type { Cluster } from '../cluster'
import type { Learning } from '../resources/intel'
import { fullName } from '../rights'
import { HOUR } from '../store'

/** Newest first: kind, confidence, title, text, tags, titles of blueprints, places in files. */
const LEARNED = `
domain_rule | verified | Orders of € 1,000 and more wait for a release | An order with the status “held” reserves no stock. Ines releases it on the page “Release orders”; only then reserve_stock runs. | orders,stock | Order intake,Order processing | order-intake.bp:61
invariant | verified | reserve_stock must run before the answer is sent | Checkout and Order intake both answer 201 only after the stock is reserved. Two orders for the last piece were sold twice when the order of the blocks was turned round. | orders,stock,checkout | Order intake,Checkout | order-intake.bp:148,checkout.bp:92
workaround | verified | Orders from the old shop have a decimal comma | Order intake reads “12,50” as 1250 unless the text is changed first. | orders | Order intake | order-intake.bp:33
incident | observed | Orders without a postcode stop at the label | Seen three times. Such an order stays “packed” until somebody looks. | orders,labels | Return labels | return-labels.bp:17
incident | verified | 214 invoices failed when the mail service took no attachments | The queue tried each invoice five times and gave up. They were sent again by hand on the next morning. | invoices,mail | Invoice mail | invoice-mail.bp:40
domain_rule | observed | Return labels are printed by the warehouse printer only | Other printers accept the file and print an empty label. | orders,labels | Return labels
pattern | verified | Pages of the portal read orders through order_card | A page that reads the storage itself shows orders of other customers too. | orders,portal | Customer portal,Shared functions | order-card.html:3,orders.html:12,invoices.html:9
decision | verified | Amounts are formatted in format_amount, nowhere else | | orders,portal | Shared functions | shared-functions.bp:5
pattern | inferred | Night reports seem to count orders in the time zone of the cluster | The totals of 31 October are one hour short. Not tried on another day yet. | orders,nightly | Night reports
decision | observed | Invoices without an e-mail address go to the order desk | Agreed with Finance. The mail block would fail without saying so. | orders,invoices | Invoice mail | invoice-mail.bp:22
incident | observed | A note of a customer reads <img src=x onerror="alert('learning')"> | It came with an order of the portal. Show notes as text. | orders,portal,<b>markup</b> | Customer portal | "><script>alert('source')</script>
pattern | inferred | The scanner may send the same piece twice | | stock | |
invariant | verified | A price is never lower than its purchase price | Price rules ends with an error, and the old price stays. | prices | Price rules | price-rules.bp:77
workaround | observed | Stock sync needs a pause of two seconds between pages | The supplier answers 429 without it. | stock,suppliers | Stock sync | stock-sync.bp:29
decision | verified | Members of the club get their points after the return period | Points that had been spent could not be taken back. | club | Customer club | customer-club.bp:51
`

/** What holds for each country that the shop sends to. */
const COUNTRIES =
  'Austria,Belgium,Denmark,Estonia,Finland,France,Ireland,Italy,Latvia,Malta,Norway,Poland,Portugal,Spain,Sweden'
const DELIVERY = `
domain_rule | verified | Parcels to * need a telephone number | The carrier refuses the label without one. | labels,* | Return labels
pattern | observed | Most returns from * come in January | | returns,* | Return labels,Order processing | returns.csv
workaround | inferred | The carrier's page for * is slow in the evening | Labels that are made before 18:00 come at once. | labels,* | | carrier.log:210
`

const rowsOf = (text: string) => text.trim().split('\n')
const listOf = (text = '') => text.split(',').filter(Boolean)

export function seedIntel({ profile, store, users }: Cluster): void {
  // Agents have never worked on the live cluster.
  if (profile.info.production) return
  store.collection('intel_policy').seed({ schema_version: 1 })
  const learnings = store.collection<Learning>('intel')
  const blueprints = store.collection<Blueprint>('blueprints').all()
  const agents = ['demo', 'tomas', 'ines', 'yara'].map((name) => users.all().find(({ username }) => username === name)!)

  const delivery = COUNTRIES.split(',').flatMap((country) => rowsOf(DELIVERY.replaceAll('*', country)))
  for (const [i, row] of [...rowsOf(LEARNED), ...delivery].entries()) {
    const [kind = '', confidence = '', title = '', body, tags, titles, sources] = row
      .split('|')
      .map((part) => part.trim())
    const observed_at = store.ago((9 + 31 * i) * HOUR)
    const agent = agents[i % agents.length]!
    learnings.seed(
      {
        kind,
        confidence,
        title,
        ...(body && { body }),
        tags: listOf(tags),
        blueprint_guids: listOf(titles).map((title) => blueprints.find((one) => one.title === title)!._meta.guid),
        source_refs: listOf(sources),
        observed_at,
        recorded_by: fullName(agent),
        recorded_by_guid: agent._meta.guid,
      },
      { created: observed_at },
    )
  }
}
