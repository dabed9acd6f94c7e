import type { Component } from 'vue'
import {
  Activity,
  Ban,
  Bell,
  Bot,
  Brain,
  Cable,
  ChartLine,
  CirclePlus,
  ClockAlert,
  Component as ComponentIcon,
  Database,
  DoorOpen,
  FileText,
  Gauge,
  Globe,
  History,
  House,
  Image,
  KeyRound,
  Languages,
  LayoutDashboard,
  LayoutTemplate,
  LibraryBig,
  Lightbulb,
  ListOrdered,
  LockKeyhole,
  Logs,
  Map as MapIcon,
  MemoryStick,
  Network,
  Printer,
  Puzzle,
  Radio,
  RefreshCw,
  ScrollText,
  Search,
  Server,
  Settings,
  ShieldCheck,
  SlidersHorizontal,
  SquareStack,
  Tags,
  TextCursorInput,
  Unplug,
  Users,
  UsersRound,
  WandSparkles,
  Webhook,
  Workflow,
  Zap,
} from '@lucide/vue'

export interface MenuItem {
  link: string
  icon: Component
  name: string
  requires_capability?: 'agentAccess'
  /** One of these user settings has to be on; root users get no exception. */
  required_settings?: readonly string[]
}

export interface MenuGroup {
  group: string
  requires_node_flag?: 'homeAutomation'
  items: readonly MenuItem[]
}

export const menu: readonly MenuGroup[] = [
  {
    group: 'Dashboard',
    items: [
      { link: '/home', icon: House, name: 'General Information' },
      { link: '/usage', icon: Gauge, name: 'Cluster Usage' },
      { link: '/node-usage', icon: Server, name: 'Node Usage' },
      { link: '/memory-usage', icon: MemoryStick, name: 'Memory Usage' },
      { link: '/audit', icon: ScrollText, name: 'Audit Logs' },
    ],
  },
  {
    group: 'Blueprints',
    items: [
      { link: '/blueprints', icon: Workflow, name: 'Overview' },
      { link: '/blueprinttags', icon: Tags, name: 'Manage Tags' },
      { link: '/bpfields', icon: TextCursorInput, name: 'Manage Fields' },
      { link: '/storages/overview', icon: Database, name: 'Manage Storages' },
      { link: '/redis/keys', icon: KeyRound, name: 'Manage Redis Keys' },
      { link: '/settings', icon: SlidersHorizontal, name: 'Manage Settings' },
      { link: '/tools/actionsearch', icon: Search, name: 'Block Search' },
      { link: '/tools/unused-flows', icon: Unplug, name: 'Disconnected Flows' },
      { link: '/tools/deprecated-actions', icon: ClockAlert, name: 'Deprecated Actions' },
    ],
  },
  {
    group: 'AI & Agents',
    items: [
      { link: '/ai/intel/overview', icon: Brain, name: 'Intel Overview' },
      { link: '/ai/intel/library', icon: LibraryBig, name: 'Intel Library' },
      { link: '/studio/agents', icon: ShieldCheck, name: 'Agent Access', requires_capability: 'agentAccess' },
    ],
  },
  {
    group: 'Devices',
    items: [
      { link: '/devices/ip-ranges', icon: Network, name: 'IP Ranges' },
      { link: '/devices/label-printers', icon: Printer, name: 'Label Printers' },
      { link: '/devices/cobots', icon: Bot, name: 'Cobots' },
    ],
  },
  {
    group: 'Home Automation',
    requires_node_flag: 'homeAutomation',
    items: [
      { link: '/home-automation/devices', icon: Lightbulb, name: 'Devices' },
      { link: '/home-automation/integrations', icon: Puzzle, name: 'Integrations' },
      { link: '/home-automation/dashboard', icon: LayoutDashboard, name: 'Dashboard' },
      { link: '/home-automation/rooms', icon: DoorOpen, name: 'Rooms' },
      { link: '/home-automation/adopt', icon: CirclePlus, name: 'Adopt new Device' },
      { link: '/home-automation/alerts', icon: Bell, name: 'Alerts' },
    ],
  },
  {
    group: 'User Interfaces',
    items: [
      { link: '/translations', icon: Languages, name: 'Manage Translations' },
      { link: '/templates', icon: LayoutTemplate, name: 'Manage Templates' },
      { link: '/assets', icon: Image, name: 'Manage Assets' },
      { link: '/components', icon: ComponentIcon, name: 'Manage Components' },
      { link: '/pages/overview', icon: FileText, name: 'View Pages' },
      { link: '/modals', icon: SquareStack, name: 'View Modals' },
    ],
  },
  {
    group: 'Cluster Traffic',
    items: [
      { link: '/traffic/requests', icon: History, name: 'API History' },
      { link: '/traffic/insights', icon: ChartLine, name: 'Traffic Insights' },
      { link: '/traffic/map', icon: MapIcon, name: 'Country Map' },
      { link: '/banned-ips', icon: Ban, name: 'Banned IPs' },
    ],
  },
  {
    group: 'Cluster Management',
    items: [
      { link: '/domains', icon: Globe, name: 'Manage Domains' },
      { link: '/storageevents', icon: Zap, name: 'View Events' },
      { link: '/endpoints', icon: Webhook, name: 'View APIs' },
      { link: '/queue/overview', icon: ListOrdered, name: 'View queue' },
      { link: '/systemlogs', icon: Logs, name: 'All Logs' },
      { link: '/live-logs', icon: Radio, name: 'Live Logs', required_settings: ['is_root_user'] },
    ],
  },
  {
    group: 'Cluster Settings',
    items: [
      { link: '/users/overview', icon: Users, name: 'Users' },
      { link: '/authentication-groups', icon: LockKeyhole, name: 'Authentication Groups' },
      { link: '/usergroups', icon: UsersRound, name: 'User Groups' },
      {
        link: '/user-activity',
        icon: Activity,
        name: 'User Activity',
        required_settings: ['setting_user_activity_view'],
      },
      { link: '/wizard', icon: WandSparkles, name: 'Block Defaults' },
      { link: '/service-providers', icon: Cable, name: 'Service Providers' },
      { link: '/node-settings', icon: Settings, name: 'Cluster Settings' },
      { link: '/node-update', icon: RefreshCw, name: 'Cluster Updates' },
    ],
  },
]

export interface MenuViewer {
  host: string
  nodeFlags: { homeAutomation: boolean }
  capabilities: { agentAccess: boolean }
  /** The signed-in user's settings, once loaded. */
  settings: readonly { key: string; value?: unknown }[]
}

export function itemIsVisible(item: MenuItem, viewer: MenuViewer): boolean {
  if (item.requires_capability && viewer.capabilities[item.requires_capability] !== true) return false
  if (!item.required_settings?.length) return true
  return viewer.settings.some(({ key, value }) => value === 'on' && item.required_settings!.includes(key))
}

/** The menu for a viewer. Without a host the titles stand alone, and a search drops the groups that it leaves empty. */
export function filterMenu(viewer: MenuViewer, search: string): MenuGroup[] {
  const term = search.trim().toLowerCase()
  return menu
    .filter((group) => !group.requires_node_flag || viewer.nodeFlags[group.requires_node_flag])
    .map((group) => ({
      ...group,
      items: group.items.filter((item) => itemIsVisible(item, viewer) && item.name.toLowerCase().includes(term)),
    }))
    .filter((group) => group.items.length > 0)
    .map((group) => (viewer.host ? group : { ...group, items: [] }))
}

/** Is `path` the page at `link`, or one below it? */
export function isCurrentPage(path: string, link: string): boolean {
  if (!link || link === '/') return false
  return path === link || path.startsWith(link.endsWith('/') ? link : `${link}/`)
}
