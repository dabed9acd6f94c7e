// What clients ask of the cluster, with which programs, and from where.

import type { User } from '../resources/users'
import type { Fields } from '../store'
import type { Random } from '../store/random'
import { INCIDENT } from './incident'

export interface Place {
  ip_country?: string
  ip_city?: string
  ip_continent?: string
  /** The beginning of its clients' addresses. */
  net: string
}

export interface Kind {
  method: string
  /** `{order}` and `{sku}` stand for one of a few. */
  uri: string
  /** About how long it takes, in milliseconds. */
  ms: number
  clients: readonly Fields[]
  places?: Shares<Place>
  signedIn?: true
  socket?: true
  sends?: (by: { from: Place; user?: User; random: Random }) => Fields
  answers?: Fields
  status?: number
}

/** How often each is picked, compared with the others. */
export type Shares<T> = readonly (readonly [share: number, one: T])[]

const place = (ip_country: string, ip_city: string, net: string, ip_continent = 'EU'): Place => ({
  ip_country,
  ip_city,
  ip_continent,
  net,
})
export const OFFICE = place('NL', 'Delft', '203.0.113.4')
export const CUSTOMERS: Shares<Place> = [
  [30, place('NL', 'Delft', '203.0.113.1')],
  [19, place('NL', 'Zwolle', '203.0.113.2')],
  [17, place('DE', 'Kleve', '198.51.100.1')],
  [9, place('DE', 'Hamburg', '198.51.100.2')],
  [13, place('BE', 'Gent', '192.0.2.1')],
  [7, place('DK', 'Aarhus', '192.0.2.2')],
  [5, place('DK', 'Odense', '192.0.2.3')],
]

const FIREFOX = {
  browser: 'Firefox',
  browser_version: '146.0',
  device_os: 'Linux',
  is_desktop: true,
  user_agent: 'Mozilla/5.0 (X11; Linux x86_64; rv:146.0) Gecko/20100101 Firefox/146.0',
}
const CHROME = {
  browser: 'Chrome',
  browser_version: '143.0',
  device_os: 'Windows',
  is_desktop: true,
  user_agent: 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 Chrome/143.0.0.0 Safari/537.36',
}
const PHONE = {
  browser: 'Safari',
  browser_version: '26.1',
  device_os: 'iOS',
  is_mobile: true,
  user_agent: 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_7 like Mac OS X) AppleWebKit/605.1.15 Version/26.1 Mobile',
}
const SCANNER = {
  application: 'Warehouse Scanner',
  device_os: 'Android',
  is_tablet: true,
  user_agent: 'HaldenMossScanner/2.8 (Android 15)',
}
const SHOP = { application: 'Halden & Moss Shop', user_agent: 'HaldenMossShop/4.2' }
const CRAWLER = { is_bot: true, user_agent: 'GardenSearchBot/2.1' }
const ASSISTANT = { is_ai: true, ai_type: 'assistant', user_agent: 'GardenAssistant/1.4' }
const PROBE = { is_system: true, application: 'Health check', user_agent: 'health-check/1.0' }
const BROWSERS = [FIREFOX, CHROME, CHROME, PHONE]

const shop = { clients: [SHOP, ...BROWSERS] }
const portal = { clients: BROWSERS, signedIn: true } as const
const inOffice = { places: [[1, OFFICE]], signedIn: true } as const
const scanner = { ...inOffice, clients: [SCANNER] }
const studio = { ...inOffice, clients: [FIREFOX, CHROME], socket: true } as const
const crawler: Pick<Kind, 'clients' | 'places'> = {
  clients: [CRAWLER, CRAWLER, ASSISTANT],
  places: [
    [5, place('US', 'Ashburn', '198.51.100.7', 'NA')],
    [2, place('SG', 'Singapore', '203.0.113.7', 'AS')],
  ],
}

const sku = (random: Random) => `SPADE-10${random.int(1, 6)}`
const scan: Kind['sends'] = ({ random }) => ({ sku: sku(random), quantity: random.int(1, 40) })

const inKroner = { currency: 'DKK', total: '1.249,00', amount: '1.249,00' }
function inEuros(total: number) {
  return { currency: 'EUR', total, amount: total.toFixed(2).replace('.', ',') }
}

/** An order as the shop sends it. The form of its total depends on the customer's country. */
const order: Kind['sends'] = ({ from: { ip_country: country, ip_city: city }, random }) => ({
  number: `HM-${random.int(104_000, 104_999)}`,
  customer: `Garden Centre ${city}`,
  address: { street: `Kade ${random.int(1, 90)}`, city, country },
  ...(country === 'DK' ? inKroner : inEuros(random.int(2500, 90_000) / 100)),
  lines: [{ sku: sku(random), quantity: random.int(1, 12) }],
})

export const ORDERS: Kind = { ...shop, method: 'post', uri: INCIDENT.uri, ms: 210, sends: order, status: 201 }
const SIGN_IN: Kind = {
  ...portal,
  method: 'post',
  uri: '/login',
  ms: 190,
  sends: ({ user }) => ({ username: user?.username, password: '**hidden**' }),
}

export const KINDS: Shares<Kind> = [
  [12, ORDERS],
  [5, SIGN_IN],
  [17, { ...shop, method: 'get', uri: '/1/api/v1/stock?sku={sku}', ms: 41, answers: { stock: 84 } }],
  [11, { ...portal, method: 'get', uri: '/1/api/v1/orders/{order}', ms: 64, answers: { status: 'packed' } }],
  [10, { ...shop, method: 'get', uri: '/1/api/v1/products?brand=garden&limit=40', ms: 38, answers: { lines: [] } }],
  [7, { ...scanner, method: 'post', uri: '/1/api/v1/scans', ms: 29, sends: scan, status: 201 }],
  [4, { ...scanner, method: 'put', uri: '/1/api/v1/stock/{sku}', ms: 112, sends: scan }],
  [3, { ...scanner, method: 'post', uri: '/1/api/v1/returns/label', ms: 684, sends: scan }],
  [2, { ...portal, method: 'patch', uri: '/1/api/v1/customers/3f1c77aa', ms: 121, sends: () => ({ language: 'nl' }) }],
  [2, { ...portal, method: 'delete', uri: '/1/api/v1/orders/{order}/reservation', ms: 58, status: 204 }],
  [6, { ...portal, method: 'get', uri: '/1/frontend/portal/orders', ms: 143 }],
  [3, { ...portal, method: 'get', uri: '/1/frontend/portal/profile', ms: 97 }],
  [5, { ...crawler, method: 'get', uri: '/1/frontend/products/{sku}', ms: 152 }],
  [3, { ...shop, method: 'get', uri: '/1/static/img/logos/halden-moss.svg', ms: 0.3 }],
  [5, { ...studio, method: 'post', uri: '/1/api/v1/blueprintactions/search', ms: 33, sends: () => ({ limit: 100 }) }],
  [5, { clients: [PROBE], places: [[1, { net: '10.0.0.1' }]], method: 'get', uri: '/health', ms: 0.2 }],
]

/** What the cluster answers now and then in place of the usual. */
export const REFUSALS: readonly (readonly [status: number, answer: Fields])[] = [
  [404, { error: 'DOCUMENT_NOT_FOUND' }],
  [401, { error: 'TOKEN_EXPIRED' }],
  [400, { error: 'INVALID_BODY', fields: ['sku'] }],
  [302, {}],
  [403, { error: 'INSUFFICIENT_PERMISSIONS' }],
  [429, { error: 'TOO_MANY_REQUESTS' }],
  [301, {}],
  [503, { error: 'NODE_RESTARTING' }],
  [500, { error: 'INTERNAL_ERROR' }],
  [502, { error: 'NODE_UNREACHABLE' }],
]

const LONG = '/1/api/v1/price-rules/wholesale/customer-groups/tuinland-no'

/** Odd entries of the log, which pages have to show soundly, too. */
export const ODD: readonly Fields[] = [
  { uri: `${LONG}o`, uri_querystring_data: '[]' },
  { uri: `${LONG}or`, uri_querystring_data: '{"from": ' },
  { uri: '/1/frontend/search?q="<b>spade</b>"', uri_querystring_data: '{"q":"\\"<b>spade</b>\\""}' },
  { headers: undefined, status_code: 0, duration: 0, duration_us: 0 },
  { headers: 'none', request_body: '{"lines": [', response_body: { body: '<h1>Bad Gateway</h1>' }, status_code: 502 },
  { is_bot: true, is_mobile: true, user_agent: '"><img src=x> GardenSearchBot/2.1 (phone)' },
]
