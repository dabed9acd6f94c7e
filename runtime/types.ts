export type Off = () => void // unsubscribe
export interface Rect {
  x: number
  y: number
  width: number
  height: number
}

export interface DesktopRuntime {
  app: App
  windows: Windows
  views: Views
  bridge: Bridge
  net: Net
  dialogs: Dialogs
  menus: Menus
  tray: Trays
  notifications: Notifications
  secrets: Secrets
  clipboard: { writeText(text: string): Promise<void> }
  shell: { openExternal(url: string): Promise<void>; openPath(path: string): Promise<void> }
}
export interface App {
  readonly name: string
  readonly version: string
  readonly packaged: boolean
  webEngine(): string | null // the version of the browser that shows the windows, once it runs
  path(of: 'userData' | 'home' | 'documents' | 'resources' | 'app'): string
  lock(): Promise<boolean> // false: arguments were handed over
  ready(): Promise<void>
  quit(): void
  registerScheme(scheme: string): Promise<void>
  setBadge(count: number): void // may throw
  on(e: 'second-instance', f: (argv: string[]) => void): Off
  on(e: 'open-url', f: (url: string) => void): Off
  on(e: 'before-quit' | 'all-closed' | 'activate', f: () => void): Off // before-quit: the windows are asked next
  // no window refused, and all are still there; quitting waits for what `waitFor` is handed, a few seconds at most
  on(e: 'will-quit', f: (waitFor: (end: Promise<unknown>) => void) => void): Off
}
export interface Page {
  // a window's or a view's studio page
  readonly id: number
  readonly destroyed: boolean
  url(): string // current address; "kelm-studio://app/..." only for a document of the studio's own bundle
  load(url: string): Promise<void> // settles when it has loaded or cannot; never rejects
  reload(): void
  focus(): void
  send(channel: string, payload?: unknown): void
  zoom(): number
  setZoom(factor: number): void
  capture(share?: number): Promise<{ png: Uint8Array; width: number; height: number }> // share: how much of its width, from the left
  takePress(): Promise<boolean> // has the operator pressed a key or button in it since this was asked last?
  policy(p: PagePolicy): void // set before the first load
  claimKeys(keys: string, act: () => void): Off // as the policy's, ahead of them, until it is called off
  on(e: 'loaded' | 'replaced' | 'destroyed', f: () => void): Off // replaced: another document stands in it
  on(e: 'load-failed', f: (x: { code: number; text: string; url: string; top: boolean }) => void): Off
  on(e: 'gone', f: (x: { reason: string; exitCode: number }) => void): Off
  on(e: 'bridge-failed', f: (x: { script: string; message: string }) => void): Off
  on(e: 'console', f: (x: { level: string; text: string; source: string; line: number }) => void): Off
}
/** The document that wants to go somewhere; `url`: as in `Sender`, or the address that redirected it. */
export interface Asking {
  page: Page
  url: string
}
export interface PagePolicy {
  navigate?(url: string, from: Asking): 'allow' | 'deny' // redirects included
  open?(url: string, from: Asking): 'child' | 'deny'
  keys?: Record<string, () => void> // "Mod+Enter": what it does; the page never sees these keys
  button?: { text: string; keys: string } // above a page that fills the window: does what these keys do
  /** `reason`: as the page's `beforeunload` gives it, or empty; `askAgain`: the one by now, null if it may go. */
  unload?(asking: Win, reason: string, askAgain: () => Promise<string | null>): Promise<'stay' | 'leave'>
}
export interface WindowOptions {
  bounds?: Partial<Rect>
  minWidth?: number
  minHeight?: number
  title?: string
  background?: string
  hidden?: boolean // nobody sees it, and `all` leaves it out, but it paints
  bridge?: 'studio' | 'none'
}
export interface Win {
  readonly id: number
  readonly page: Page
  readonly destroyed: boolean
  bounds(): Rect
  contentSize(): { width: number; height: number }
  focused(): boolean
  minimized(): boolean
  visible(): boolean
  show(): void
  focus(): void // focus also restores
  askForAttention(): void // in the task bar or dock, until it has the focus
  close(): void
  destroy(): void // destroy asks nothing
  on(e: 'opened' | 'closing' | 'closed' | 'resized' | 'focus', f: () => void): Off // opened: once the browser runs
}
export interface Windows {
  create(o: WindowOptions): Win // at once; commands wait for the browser
  all(): Win[]
  focused(): Win | null
  of(page: Page): Win | null
  workAreas(): Rect[]
}
export interface View {
  readonly page: Page
  attach(to: Win): void
  detach(): void // the last one attached is on top
  setBounds(r: Rect): void
  setVisible(v: boolean): void
  setPressable(v: boolean): void // else presses go to what lies below it
  drawn(): Promise<void> // a page that was hidden takes a moment until it is on the screen
  destroy(): void
}
export interface Views {
  // store: what the browser keeps for a page is found again by the next one of this name, and by no other
  create(
    o: { background?: string } & ({ bridge: 'card'; store?: undefined } | { bridge: 'studio'; store: string }),
  ): View
}

export interface Sender {
  page: Page
  // url: as in Page.url, so nothing but the studio's own bundle ever has one of the studio
  frame: { url: string; top: boolean } | null
}
export interface Bridge {
  handle(channel: string, f: (from: Sender, ...args: unknown[]) => unknown): void
  on(channel: string, f: (from: Sender, ...args: unknown[]) => void): Off
}
export interface Served {
  status: number
  headers: Record<string, string>
  body: Uint8Array
}
export interface Net {
  serve(f: (url: string) => Promise<Served>): void // the app scheme
  // asked before a document of this address loads and after each change in place
  grants(f: (pageUrl: string, page: Page) => ClusterGrant | null): void
  fetch: typeof fetch // by the operator's proxy and with their certificates, as the pages do, but from any cluster
}
export interface ClusterGrant {
  host: string
  addIfMissing: Record<string, string>
  sockets: { url: string; origin: string }[] // e.g. ws://localhost:8000/ws
}
export interface BoxOptions {
  kind: 'info' | 'question' | 'warning'
  title?: string
  message: string
  detail?: string
  buttons: string[]
  cancelId?: number // the harmless answer: Enter and Escape give it
  checkbox?: string
  signal?: AbortSignal
}
export interface Filter {
  name: string
  extensions: string[]
}
export interface Dialogs {
  // unanswered: the parent went, and the box with it
  message(o: BoxOptions, parent?: Win): Promise<{ button: number; checked: boolean; unanswered?: true }>
  open(o: { title: string; button?: string; multiple?: boolean; filters?: Filter[] }, parent?: Win): Promise<string[]>
  save(o: { name: string; filters?: Filter[] }, parent?: Win): Promise<string | null>
}
export type Role =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'reload'
  | 'forceReload'
  | 'zoomReset'
  | 'zoomIn'
  | 'zoomOut'
  | 'fullscreen'
  | 'devTools'
  | 'minimize'
  | 'zoom'
  | 'close'
  | 'about'
  | 'quit'
  | 'hide'
  | 'hideOthers'
  | 'showAll' // macOS
export interface MenuItem {
  label?: string
  role?: Role
  type?: 'separator' | 'checkbox'
  checked?: boolean
  enabled?: boolean
  accelerator?: string
  icon?: string
  submenu?: MenuItem[]
  click?(): void
}
export interface Menus {
  setApplicationMenu(items: MenuItem[]): void
  setAbout(lines: string[]): void
}
export interface Tray {
  setMenu(items: MenuItem[]): void
  destroy(): void
}
export interface Trays {
  /** `id`: how the desktop tells it from the studio's others, also in the next run. */
  create(o: { id: string; icon: string; tooltip: string }): Promise<Tray>
} // rejects without a tray
export interface Notifications {
  show(o: { title: string; body: string; click(): void }): Banner
}
export interface Banner {
  close(): void // also when it is gone, or not there yet
}
export interface Secrets {
  // usable after ready()
  available(): boolean
  backend(): string | null
  encrypt(text: string): Uint8Array
  decrypt(bytes: Uint8Array): string
  isRingLocked(): boolean // there is a keyring, and it gives no key
  isLocked(bytes: Uint8Array): boolean // the keyring holds the key of these, and doesn't give it
  outdated(bytes: Uint8Array): boolean // the key of these is worse kept than the one in use
  dropOldKey(): void // nothing is left that needs it
}
