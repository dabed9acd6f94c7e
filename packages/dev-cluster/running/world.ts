import type { UserRecord } from '../rights'
import type { Documents } from './documents'

/** The request that started a run, as the pins of type `httpconnection` carry it. */
export interface Connection {
  method: string
  path: string
  headers: Record<string, string>
  params: Record<string, unknown>
  query: Record<string, unknown>
  body: unknown
}

/** What a run did, or would do in production, beyond the canvas. */
export type Deed = 'stored' | 'removed' | 'sent'

/** All that a run reads and changes outside of its own values. */
export interface World {
  /** Unix seconds. */
  now(): number
  /** Whom the run acts as. */
  user: UserRecord
  scopes: readonly string[]
  address: string
  connection: Connection
  documents: Documents
  /** In simulation documents are only made up, and nobody waits. */
  live: boolean
  setting(label: string): string | undefined
  /** Writes to the console of a blueprint. */
  log(blueprint: string, data: unknown): void
  did(deed: Deed): void
  /** Answers the request that started the run. */
  respond(status: number): void
}
