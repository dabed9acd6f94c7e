// Runs in the browser and does what its protocol cannot. `extension.ts` names the commands and events.
const tell = (event, data) => kelmHost(JSON.stringify([event, data]))

chrome.windows.onBoundsChanged.addListener((window) => tell('bounds', place(window)))
chrome.notifications.onClicked.addListener((id) => tell('notificationClicked', id))
chrome.notifications.onClosed.addListener((id) => tell('notificationClosed', id))

// The browser would offer to keep a cluster's password, to fill in forms and to translate pages.
for (const offer of ['passwordSaving', 'autofillAddress', 'autofillCreditCard', 'translationService']) {
  chrome.privacy.services[`${offer}Enabled`].set({ value: false })
}

// Ctrl and the wheel would enlarge the menu bar as well, and for good: the application's menu has a zoom of its own.
chrome.tabs.onUpdated.addListener(async (id, { status }, { url }) => {
  if (status !== 'complete' || url === 'about:blank') return
  // Refused in a tab whose zoom the next line has disabled before.
  await chrome.tabs.setZoom(id, 1).catch(() => {})
  await chrome.tabs.setZoomSettings(id, { mode: 'disabled' })
})

const place = ({ id, state, left, top, width, height }) => ({ id, state, x: left, y: top, width, height })

const bytesOf = async (blob) => new Uint8Array(await blob.arrayBuffer())

/** Requests of the host process, until their answers have been read. */
const requests = new Map()
/** The size of an answer's pieces. Each is a way to the host process and back, so a small answer is one piece. */
const PIECE_BYTES = 2 ** 20

globalThis.commands = {
  async openWindow({ x, y, width, height }) {
    const options = { url: 'about:blank', type: 'popup', width, height, left: x, top: y }
    const opened = await chrome.windows
      .create(options)
      // A position that no screen shows any more is refused: the browser may then choose one.
      .catch(() => chrome.windows.create({ ...options, left: undefined, top: undefined }))
    return { ...place(opened), tab: opened.tabs[0].id }
  },
  async updateWindow(id, changes) {
    await chrome.windows.update(id, changes)
  },
  async tabOf(window) {
    const [tab] = await chrome.tabs.query({ windowId: window })
    return tab.id
  },
  async setRules(removeRuleIds, addRules) {
    await chrome.declarativeNetRequest.updateSessionRules({ removeRuleIds, addRules })
  },
  async displays() {
    const displays = await chrome.system.display.getInfo()
    return displays.map(({ workArea: { left, top, width, height } }) => ({ x: left, y: top, width, height }))
  },
  async copy(text) {
    if (!(await chrome.offscreen.hasDocument())) {
      await chrome.offscreen.createDocument({
        url: 'offscreen.html',
        reasons: ['CLIPBOARD'],
        justification: 'Copies text that the operator asked for.',
      })
    }
    if (!(await chrome.runtime.sendMessage({ copy: text }))) throw new Error('the text could not be copied')
  },
  async notify(id, title, message) {
    await chrome.notifications.create(id, { type: 'basic', iconUrl: 'icon.png', title, message })
  },
  async closeNotification(id) {
    await chrome.notifications.clear(id)
  },
  async crop(png, { x, y, width, height }, windowWidth) {
    const picture = await createImageBitmap(await (await fetch(`data:image/png;base64,${png}`)).blob())
    const scale = picture.width / windowWidth
    const canvas = new OffscreenCanvas(Math.round(width * scale), Math.round(height * scale))
    canvas.getContext('2d').drawImage(picture, -x * scale, -y * scale)
    return (await bytesOf(await canvas.convertToBlob())).toBase64()
  },
  async request(id, address, what) {
    const leaving = new AbortController()
    requests.set(id, { leaving })
    const answer = await fetch(address, { ...what, credentials: 'omit', cache: 'no-store', signal: leaving.signal })
    if (answer.body) requests.set(id, { leaving, body: answer.body.getReader() })
    else requests.delete(id)
    return answer.status
  },
  async readAnswer(id) {
    const { body } = requests.get(id)
    const parts = []
    let size = 0
    let next = {}
    while (size < PIECE_BYTES) {
      next = await body.read()
      if (next.done) break
      parts.push(next.value)
      size += next.value.length
    }
    if (next.done) requests.delete(id)
    return { base64: (await bytesOf(new Blob(parts))).toBase64(), isLast: next.done }
  },
  leaveAnswer(id) {
    requests.get(id)?.leaving.abort()
    requests.delete(id)
  },
  // The system's save dialog belongs to downloads only: an empty one is made to learn the chosen path.
  async askSavePath(filename) {
    const id = await chrome.downloads
      .download({ url: 'data:application/octet-stream,', filename, saveAs: true, conflictAction: 'overwrite' })
      .catch(() => null)
    if (id === null) return null
    const finished = (item) => item && item.state !== 'in_progress'
    const find = async () => (await chrome.downloads.search({ id }))[0]
    let item = await find()
    if (!finished(item)) {
      await new Promise((resolve) => {
        const changed = ({ id: changedId, state }) => {
          if (changedId !== id || !state || state.current === 'in_progress') return
          chrome.downloads.onChanged.removeListener(changed)
          resolve()
        }
        chrome.downloads.onChanged.addListener(changed)
      })
      item = await find()
    }
    await chrome.downloads.erase({ id })
    return item.state === 'complete' ? item.filename : null
  },
}

// When a reused connection breaks off, the browser repeats the request by itself, and a change would be made twice. So
// each request of the host process gets a connection of its own.
const ownConnections = {
  id: 2 ** 30,
  condition: { initiatorDomains: [chrome.runtime.id] },
  action: { type: 'modifyHeaders', requestHeaders: [{ header: 'connection', operation: 'set', value: 'close' }] },
}
commands.setRules([ownConnections.id], [ownConnections]).then(() => tell('ready'))
