import { interface as dbus } from 'dbus-next'

type Method = [inputs: string, outputs: string, run: (...args: never[]) => unknown]

/** An interface for other programs on the session bus. Signatures are written in the bus's own letters. */
export function createService(
  name: string,
  {
    properties,
    methods,
    signals,
  }: {
    properties: Record<string, [signature: string, value: unknown]>
    methods: Record<string, Method>
    signals: Record<string, string>
  },
) {
  class Service extends dbus.Interface {}
  const members: Record<string, unknown> = Service.prototype as never
  for (const [method, [, , run]] of Object.entries(methods)) members[method] = run
  for (const signal of Object.keys(signals)) {
    members[signal] = (...payload: unknown[]) => (payload.length > 1 ? payload : payload[0])
  }

  const each = <From, To>(table: Record<string, From>, describe: (row: From) => To) =>
    Object.fromEntries(Object.entries(table).map(([key, row]) => [key, describe(row)]))
  // The library writes into these records, so none may be shared.
  Service.configureMembers({
    properties: each(properties, ([signature]) => ({ signature, access: 'read' as const })),
    methods: each(methods, ([inSignature, outSignature]) => ({ inSignature, outSignature })),
    signals: each(signals, (signature) => ({ signature })),
  })

  const exported = Object.assign(
    new Service(name),
    each(properties, ([, value]) => value),
  )
  return {
    exported,
    emit: (signal: string, ...payload: unknown[]): void =>
      (exported as unknown as Record<string, (...payload: unknown[]) => void>)[signal]!(...payload),
  }
}
