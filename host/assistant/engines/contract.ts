import { EFFORTS, type Effort } from '#libs/assistant/engines'
import type { StepDetail } from '#libs/assistant/events'
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import type { Logger } from '../../lib/types'

// What the Assistant asks of a coding agent that the operator has installed, the engine: one `Engine` for each program,
// and one `EngineSession` for each conversation that it holds. All in which the programs differ stands behind these.

export type EngineId = 'claude' | 'codex'

export const isEffort = (value: unknown): value is Effort => EFFORTS.includes(value as Effort)

export interface Engine {
  id: EngineId
  /** As the operator knows it: "Claude". */
  name: string
  /** The program's own name: "Claude Code". */
  cli: string
  install: EngineInstall
  /** What is asked before the maker's install page, or the program's own sign-in, is opened. */
  dialogs: Record<'install' | 'sign-in', { title: string; message: string; detail: string; button: string }>
  /** Until the operator chooses. Without a model, the first that the catalogue lists. */
  defaults: ModelChoice
  /** The choice goes with each message. Otherwise it holds for a process, and another choice needs another process. */
  perTurnChoice: boolean
  /** Who reads files and skills: the program itself, in its folder, or the studio by tools that it serves. */
  fileTools: 'own' | 'studio'
  /** Added to the studio's instructions. */
  preambleLines?: readonly string[]
  createCatalog(options: CatalogOptions): EngineCatalog
  session(options: SessionOptions): EngineSession
  /** What this run switched off in the program, and the operator hasn't put aside. */
  newFeatures?(): EngineFeature[]
  dismissFeatures?(names: readonly string[]): void
}

/** A model's value, as the program takes it, and an effort; null: the program's own. */
export interface ModelChoice {
  model: string | null
  effort: Effort | null
}

export interface EngineFeature {
  name: string
  label: string | null
  description: string | null
}

// Where the program is, and what makes it the maker's own.

export interface EngineInstall {
  platforms: readonly NodeJS.Platform[]
  /** Where installers put it, the likeliest first. `env` names the operator's folders on Windows. */
  candidates(home: string, system: { list: ListFolder; platform: NodeJS.Platform; env: Environment }): string[]
  /** The program that a launcher starts; null when the file is no launcher. */
  native?(
    real: string,
    system: { exists(path: string): boolean; arch: string; platform: NodeJS.Platform },
  ): string | null
  /** Who has signed it on macOS, and as what. */
  teamId: string
  identifier: string
  /** Who has signed it on Windows: the certificate's subject, one more usage that it needs, digests of the roots' keys. */
  authenticode: { subject: readonly string[]; eku?: string; anchors: readonly string[] }
  /** On Windows, the folders of the programs that it starts itself; without this, its own folder. */
  helpers?(real: string): string[]
  /** Digests that stand in for a helper's signature, by its path from the program's folder. */
  helperHashes?: Readonly<Record<string, readonly string[]>>
  versions: { min: string }
  statusArgs: readonly string[]
  signedIn(answer: { code: number; stdout: string; stderr: string }): boolean
  signInArgs: readonly string[]
  installUrl: string
}

/** The names in a folder; null when it can't be read. */
export type ListFolder = (folder: string) => string[] | null

// The models that the operator's account may use.

export interface EngineModel {
  value: string
  name: string
  efforts: Effort[]
  /** An earlier model of a family that is listed already. */
  more: boolean
  /** The effort that the model's maker advises. */
  recommended?: Effort | null
}

export interface CatalogOptions {
  spawn: Spawn
  /** The program, when it may run and is signed in. */
  engine(): Promise<{ path: string; version: string } | null>
  /** An empty folder. */
  cwd: string
  parentEnv: Environment
  log: Logger
}

export interface EngineCatalog {
  /** Asks the program until it has answered once. */
  list(): Promise<EngineModel[]>
  /** The program has answered. */
  known(): boolean
  /** What `list` would answer, without a wait. */
  current(): EngineModel[]
}

// One conversation's process.

export type Environment = Readonly<Record<string, string>>

/** Starts a program in a folder, with this environment and no other, without a shell or a window of its own. */
export type Spawn = (
  file: string,
  args: readonly string[],
  options: { cwd: string; env: Environment },
) => ChildProcessWithoutNullStreams

/** What was checked of a program: versions that run, and for Codex what it may have on, do and ask. */
export interface EngineTools {
  min: string
  refused: readonly string[]
  checked: readonly string[]
  features?: readonly string[]
  items?: readonly string[]
  requests?: readonly string[]
}

export interface SessionOptions extends ModelChoice {
  spawn: Spawn
  /** The program, once it is trusted. */
  binary: string
  version: string
  /** Null: what the studio was built with. */
  tools: EngineTools | null
  /** New features that the operator left on in this conversation, and kinds of steps that they allowed. */
  keepFeatures: readonly string[]
  allowItems: readonly string[]
  /** The conversation's folder, for what the program may not read, and the one in it that the program works in. */
  dir: string
  workspace: string
  /** Where the studio's tools are served, and what opens them: the program gets it in its environment alone. */
  routeUrl: string
  token: string
  /** The folder of the studio's skills. */
  pluginDir: string
  preamble: string
  /** What the studio tells its programs of the operator: never its own environment. */
  parentEnv: Environment
  log: Logger
  on: SessionListener
}

export interface EngineSession {
  /** Fails when the program can't be started; then there is nothing to end. */
  start(): void
  /**
   * One message at a time: the next one after "turn-done". May come before `verified`, which some programs say only
   * after their first message. False: it wasn't taken.
   */
  send(text: string, context?: TurnContext, choice?: ModelChoice | null): boolean
  /**
   * Ends the turn, which "turn-done" tells; the process stays. False: nothing to stop. Missing where only the end of the
   * process stops all that a turn has begun.
   */
  interrupt?(): boolean
  /** Ends the process, by force if it has to. `exit` follows, always and never at once. */
  kill(): void
}

export interface SessionListener {
  /** The program runs as it was asked to. No tool call counts before this. It may be said again. */
  verified(running: RunningModel): void
  /** The program runs otherwise, and has to be ended. Nothing more is heard of it. The reason is for the log. */
  refused(reason: string): void
  /** The model or effort changed while the process runs. */
  choice(running: RunningModel): void
  /** At least one, in their order. */
  events(events: EngineEvent[]): void
  ask(question: EngineQuestion): Promise<OperatorAnswer>
  /** So much was written to the program's error stream. Nobody reads it: it can name the account. */
  stderr(bytes: number): void
  error(error: unknown): void
  /** The process has ended and all that it said was heard. Once. */
  exit(code: number | null): void
}

/** The model by its shown name. */
export interface RunningModel {
  model: string
  effort: Effort | null
}

/** What the operator sees and has attached; it comes before their words. */
export interface TurnContext {
  /** What was said before, for a program that wasn't there. */
  recap?: string
  page?: string
  blueprint?: string
  blueprintTitle?: string
  selection?: readonly string[]
  attachments?: readonly PlacedAttachment[]
  /** The message is a helper's job, written by the assistant that started it. */
  from?: 'lead'
}

export interface PlacedAttachment {
  /** From the folder that the program works in. */
  path: string
  kind: string
  /** The type and content, in base64, of a small picture, which goes with the message. */
  mediaType?: string
  data?: string
}

/** A file tool of the program's own. The studio's tools are announced where they are called. */
export type FileTool = 'source_read' | 'source_search' | 'source_edit' | 'instructions_read'

/** What a file tool was asked. */
export type StepInput = Pick<StepDetail, 'subject' | 'input' | 'diff'>

/** All that a program can make known. `resetsAt`: in seconds since 1970. */
export type EngineEvent =
  | { type: 'text'; text: string }
  | ({ type: 'tool-started'; id: string; tool: FileTool } & StepInput)
  | ({ type: 'tool-input'; id: string } & StepInput)
  | { type: 'tool-finished'; id: string; tool: FileTool; ok: boolean; output?: string }
  | { type: 'turn-done'; ok: boolean; stopped: boolean }
  | { type: 'error'; code: TurnFailure; resetsAt?: number }
  | { type: 'error'; code: 'engine-new-tool'; item: string; version?: string }
  | { type: 'error'; code: 'engine-new-request'; version?: string }
  | { type: 'context'; used: number; window: number }
  | { type: 'limit'; percent: number; resetsAt?: number; windowMins?: number }
  | { type: 'new-features'; count: number; version?: string }

/** Why a turn failed; its "turn-done" comes right after. "busy": the maker's servers. */
export type TurnFailure = 'signed-out' | 'limit' | 'busy' | 'engine'

/** Two with the same kind and key are one question. */
export type EngineQuestion =
  | {
      kind: 'engine-request'
      facts: { engine: EngineId; version: string | null; method: string }
      key: { method: string; call: number }
    }
  | { kind: 'engine-item'; facts: { engine: EngineId; version: string | null; item: string }; key: { item: string } }
  | {
      kind: 'engine-feature'
      facts: { engine: EngineId; version: string | null; features: EngineFeature[] }
      key: { review: string[] }
    }

export interface OperatorAnswer {
  approved: boolean
  /** Said no; a question that ran out or was taken back is neither. */
  declined: boolean
  /** Which of those asked about; null: all. */
  features: string[] | null
}
