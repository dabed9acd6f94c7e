/** What `/static-chunks/kelm-cluster-ws.js` serves: one constructor for pages that carry no client of their own. */
export const CLIENT_SCRIPT = `window.KelmClusterSocket = class {
  constructor(address, { reconnect: { min = 500, max = 30000, retries = Infinity } = {} } = {}) {
    Object.assign(this, { address, min, max, retries, listeners: new Map(), waiting: [], attempts: 0 })
    this.connect()
  }
  on(event, listener) {
    this.listeners.set(event, [...(this.listeners.get(event) ?? []), listener])
  }
  removeAllListeners() {
    this.listeners.clear()
  }
  write(frame) {
    const text = JSON.stringify(frame)
    if (this.socket.readyState === WebSocket.OPEN) this.socket.send(text)
    else this.waiting.push(text)
  }
  destroy() {
    this.destroyed = true
    clearTimeout(this.timer)
    this.socket.close()
  }
  emit(event, value) {
    for (const listener of this.listeners.get(event) ?? []) listener(value)
  }
  connect() {
    const socket = (this.socket = new WebSocket(this.address))
    socket.onopen = () => {
      this.attempts = 0
      for (const text of this.waiting.splice(0)) socket.send(text)
      this.emit('open')
    }
    socket.onmessage = ({ data }) => {
      let frame
      try {
        frame = JSON.parse(data)
      } catch {
        return
      }
      this.emit('data', frame)
    }
    socket.onclose = () => {
      this.emit('close')
      if (this.destroyed || this.attempts >= this.retries) return
      this.timer = setTimeout(() => this.connect(), Math.min(this.min * 2 ** this.attempts++, this.max))
      this.emit('reconnect scheduled')
    }
  }
}
`
