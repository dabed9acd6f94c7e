import { once } from 'node:events'
import { connect } from 'node:net'
import { CALL, decodeMessage, encodeMessage, ERROR, REPLY, SIGNAL } from './bus-wire'
import type { Message, Variant } from './bus-wire'

/** What other programs on the bus can read and call at one path. */
export interface Service {
  properties: Record<string, Variant>
  methods: Record<string, [outputs: string, run: (...inputs: never[]) => readonly unknown[]]>
}

const BUS = { destination: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }
const PROPERTIES = 'org.freedesktop.DBus.Properties'
const NO_REPLY = 1
const GONE = 'the session bus is gone'

/** The socket of the session bus, from an address like "unix:path=/run/user/1000/bus,guid=...;...". */
function socketOf({ DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder }: NodeJS.ProcessEnv): string {
  const [, kind, name] = /(?:^|;)unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(address ?? '') ?? []
  if (name) return (kind === 'abstract' ? '\0' : '') + decodeURIComponent(name)
  if (address || !folder) throw new Error('there is no session bus')
  return `${folder}/bus`
}

const answerTo = ({ properties, methods }: Service, call: Message): [signature: string, body: readonly unknown[]] => {
  const { member = '', body = [] } = call
  if (call.interface === PROPERTIES) {
    if (member === 'GetAll') return ['a{sv}', [properties]]
    const name = String(body[1])
    if (member === 'Get' && Object.hasOwn(properties, name)) return ['v', [properties[name]]]
  } else if (Object.hasOwn(methods, member)) {
    const [outputs, run] = methods[member]!
    return [outputs, run(...(body as never[]))]
  }
  throw new Error(`there is no ${member}`)
}

/** A connection to the bus of the desktop's session. */
export async function connectBus(env = process.env) {
  const socket = connect(socketOf(env))
  const waiting = new Map<number, { resolve(body: readonly unknown[]): void; reject(error: Error): void }>()
  const services = new Map<string, Service>()
  const owners = new Map<string, (owner: string) => void>()
  const heard = new Map<string, (...body: never[]) => void>()
  let lastSerial = 0

  const send = (message: Omit<Message, 'serial'>): number => {
    socket.write(encodeMessage({ ...message, serial: ++lastSerial }))
    return lastSerial
  }
  const call = (message: Omit<Message, 'serial' | 'kind'>) =>
    new Promise<readonly unknown[]>((resolve, reject) => {
      if (socket.destroyed) return reject(new Error(GONE))
      waiting.set(send({ ...message, kind: CALL }), { resolve, reject })
    })

  const answer = (message: Message): void => {
    const reply = (content: Omit<Message, 'serial'>) => {
      if (!(message.flags! & NO_REPLY)) send({ destination: message.sender, replyTo: message.serial, ...content })
    }
    try {
      const service = services.get(message.path ?? '')
      if (!service) throw new Error('there is nothing at this path')
      const [signature, body] = answerTo(service, message)
      reply({ kind: REPLY, signature, body })
    } catch (error) {
      const body = [(error as Error).message]
      reply({ kind: ERROR, error: 'org.freedesktop.DBus.Error.Failed', signature: 's', body })
    }
  }
  const receive = (message: Message): void => {
    const { kind, body = [], replyTo = 0 } = message
    if (kind === CALL) answer(message)
    else if (kind === SIGNAL) {
      if (message.member === 'NameOwnerChanged') owners.get(String(body[0]))?.(String(body[2]))
      else heard.get(`${message.interface}.${message.member}`)?.(...(body as never[]))
    } else {
      const caller = waiting.get(replyTo)
      waiting.delete(replyTo)
      if (kind === ERROR) caller?.reject(new Error(`${message.error}: ${body.join()}`))
      else caller?.resolve(body)
    }
  }

  const user = Buffer.from(String(process.getuid!())).toString('hex')
  socket.write(`\0AUTH EXTERNAL ${user}\r\n`)
  const [welcome] = (await once(socket, 'data')) as [Buffer]
  if (!welcome.toString().startsWith('OK ')) {
    socket.destroy()
    throw new Error('the session bus refuses this user')
  }
  socket.write('BEGIN\r\n')

  let arrived: Buffer = Buffer.alloc(0)
  socket.on('data', (part: Buffer) => {
    arrived = Buffer.concat([arrived, part])
    for (let next = decodeMessage(arrived); next; next = decodeMessage(arrived)) {
      arrived = next.rest
      receive(next.message)
    }
  })
  socket.on('error', () => {})
  socket.on('close', () => {
    for (const { reject } of waiting.values()) reject(new Error(GONE))
  })
  await call({ ...BUS, member: 'Hello' })

  return {
    call,
    serve: (path: string, service: Service) => void services.set(path, service),
    signal(path: string, name: string, member: string, signature: string, body: readonly unknown[]): void {
      send({ kind: SIGNAL, path, interface: name, member, signature, body })
    },
    /** Tells when a name on the bus gets another owner; an empty one: it has none any more. */
    async follow(name: string, changed: (owner: string) => void): Promise<void> {
      owners.set(name, changed)
      const rule = `type='signal',sender='${BUS.destination}',member='NameOwnerChanged',arg0='${name}'`
      await call({ ...BUS, member: 'AddMatch', signature: 's', body: [rule] })
    },
    /** Tells what the program with this name says to everybody, in an interface of the same name. */
    async hear(name: string, member: string, listener: (...body: never[]) => void): Promise<void> {
      heard.set(`${name}.${member}`, listener)
      const rule = `type='signal',sender='${name}',interface='${name}',member='${member}'`
      await call({ ...BUS, member: 'AddMatch', signature: 's', body: [rule] })
    },
    close: () => void socket.end(),
  }
}
