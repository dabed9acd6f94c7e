import {
  AppWindow,
  ArrowDown,
  ArrowUp,
  BrushCleaning,
  Check,
  Clipboard,
  CodeXml,
  Database,
  Ellipsis,
  Eye,
  File,
  FileArchive,
  FileImage,
  FilePlay,
  FileSpreadsheet,
  FileText,
  FileType,
  Funnel,
  GitBranch,
  Globe,
  History,
  Keyboard,
  Languages,
  List,
  Lock,
  LockOpen,
  Minus,
  Move,
  PaintBucket,
  Palette,
  Pencil,
  Play,
  Plug,
  Plus,
  Presentation,
  SquareFunction,
  Timer,
  Trash2,
  TriangleAlert,
  Upload,
  User,
  X,
} from '@lucide/vue'
import { h, render, type Component, type FunctionalComponent } from 'vue'
import type { IconName } from '../model/setting-lines'

const ICONS: Readonly<Record<IconName, Component>> = {
  archive: FileArchive,
  broom: BrushCleaning,
  check: Check,
  clipboard: Clipboard,
  code: CodeXml,
  cross: X,
  database: Database,
  down: ArrowDown,
  excel: FileSpreadsheet,
  eye: Eye,
  file: File,
  filter: Funnel,
  function: SquareFunction,
  'function-here': SquareFunction,
  'git-branch': GitBranch,
  globe: Globe,
  image: FileImage,
  keyboard: Keyboard,
  languages: Languages,
  list: List,
  lock: Lock,
  menu: Ellipsis,
  minus: Minus,
  move: Move,
  notice: TriangleAlert,
  outdated: History,
  page: AppWindow,
  paint: PaintBucket,
  palette: Palette,
  pdf: FileText,
  pencil: Pencil,
  play: Play,
  plug: Plug,
  plus: Plus,
  powerpoint: Presentation,
  timer: Timer,
  trash: Trash2,
  unlock: LockOpen,
  up: ArrowUp,
  upload: Upload,
  user: User,
  video: FilePlay,
  warning: TriangleAlert,
  windows: AppWindow,
  word: FileType,
}

const PLAIN = '#ffffffb8'
const COLORS: Partial<Record<IconName, string>> = {
  function: '#8ab4ff',
  'function-here': '#ff9c8f',
  notice: '#fff',
  outdated: '#1d1503',
  warning: '#ffc46b',
}

const sheet = new CSSStyleSheet()
document.adoptedStyleSheets.push(sheet)
const drawn = new Set<string>()

/** Makes a style rule that holds the icon's picture. */
function draw(name: IconName): void {
  drawn.add(name)
  const paper = document.createElement('div')
  render(h(ICONS[name], { color: COLORS[name] ?? PLAIN, strokeWidth: 1.75 }), paper)
  const picture = new XMLSerializer().serializeToString(paper.firstElementChild!)
  sheet.insertRule(`.block-icon-${name} { background-image: url("data:image/svg+xml,${encodeURIComponent(picture)}") }`)
}

/** An icon on a block: one plain element, since a canvas shows hundreds and drawings in the page are slow. */
export const BlockIcon: FunctionalComponent<{ name: IconName }> = ({ name }) => {
  if (!drawn.has(name)) draw(name)
  return h('i', { class: `block-icon block-icon-${name}` })
}
BlockIcon.props = ['name']
