import type { PageContext, SendResult } from '#libs/assistant/conversations'
import type { NewEvent } from '#libs/assistant/events'
import type { createTurns } from '../../lib/turns'
import type { Logger } from '../../lib/types'
import type { TurnContext } from '../engines/contract'
import { scrubHidden } from '../gate/hidden-text'
import type { Attachments, FileOwner, PlacedFile } from './attachments'
import type { EngineChoices } from './engine-choice'
import type { Helpers } from './helpers'
import type { Records } from './records'
import type { HandOver, Runner } from './runner'

/** What the operator sends from a page. */
export interface SaidByPage {
  text: string
  context?: PageContext
  /** The page's own id of the message. */
  id?: string | null
  /** It holds the tickets for the message's files. */
  page?: FileOwner['page'] | null
}

interface Message extends Required<Pick<SaidByPage, 'text' | 'id' | 'page'>> {
  turn: TurnContext
  tickets: readonly string[]
}

type NotStarted = Extract<SendResult, { state: string }>
type Refused = Extract<HandOver, { ok: false }>
type Delivery = { ok: true; queued: boolean; text: string; files: PlacedFile[] } | Refused

/** Brings what the operator says to the conversation's engine, which is started where none runs. */
export function createMessages({
  records,
  runner,
  choices,
  helpers,
  attachments,
  freshNext,
  stopCount,
  refreshToolList,
  inTurn,
  randomId,
  emit,
  log,
}: {
  records: Pick<Records, 'has' | 'create' | 'remove' | 'isEmpty' | 'recap' | 'lane' | 'isHelper'>
  runner: Pick<
    Runner,
    'start' | 'send' | 'interrupt' | 'stop' | 'busy' | 'isLive' | 'engineOf' | 'workspaceFor' | 'whenEnded'
  >
  choices: EngineChoices
  helpers: Pick<Helpers, 'resume'>
  attachments: Pick<Attachments, 'place'>
  /** The conversations whose next message goes to a new process. */
  freshNext: Set<string>
  /** How often the operator has stopped the conversation. */
  stopCount(conversation: string): number
  refreshToolList(): Promise<boolean>
  /** What reaches one conversation comes one after the other. */
  inTurn: ReturnType<typeof createTurns>
  randomId(): string
  emit(cluster: string, conversation: string, event: NewEvent): void
  log: Logger
}) {
  /** Ends a process that may not take the next message. */
  async function makeWay(cluster: string, conversation: string): Promise<void> {
    if (runner.busy(conversation)) return
    const chosen = choices.storedEntry()?.engine.id
    const isOther =
      runner.isLive(conversation) &&
      !records.isHelper(cluster, conversation) &&
      chosen !== undefined &&
      runner.engineOf(conversation) !== chosen
    const isStale = freshNext.delete(conversation)
    if (isStale) await refreshToolList()
    if ((isOther || isStale) && !runner.busy(conversation)) runner.stop(conversation)
  }

  async function startEngine(cluster: string, conversation: string, context: TurnContext): Promise<NotStarted | null> {
    await runner.whenEnded(conversation)
    const hasPast = !records.isEmpty(cluster, conversation)
    // Only now: with the engine before, the helper's plan has ended too.
    const job = await helpers.resume(cluster, conversation)
    const engine = choices.entryFor(job?.engine)?.engine.id ?? null
    const started = await runner.start(cluster, conversation, { helper: job !== null, engine })
    if (!started.ok) return { ok: false, state: started.state as Exclude<typeof started.state, 'ready'> }
    if (!choices.storedEntry()) choices.settleOn(runner.engineOf(conversation)!)
    if (hasPast) context.recap = records.recap(cluster, conversation)
    return null
  }

  /** The tickets for a message's files stay good until the engine has taken it. */
  function deliver(cluster: string, conversation: string, { text, turn, id, page, tickets }: Message): Delivery {
    const workspace = runner.workspaceFor(conversation)!
    const placed = page && tickets.length ? attachments.place({ cluster, page }, tickets, workspace) : null
    const files = placed?.files ?? []
    const instead = files.length > 1 ? 'See the attached files.' : 'See the attached file.'
    const said = text.trim() || !files.length ? text : instead
    const taken = runner.send(conversation, said, { ...turn, ...(files.length && { attachments: files }) }, id)
    if (taken.ok) {
      placed?.spend()
      return { ...taken, text: said, files }
    }
    placed?.takeBack()
    // A helper without work takes no place of others.
    if (records.isHelper(cluster, conversation) && !runner.busy(conversation)) runner.stop(conversation)
    return taken
  }

  /** Starts the engine where none runs, and hands it the message. */
  async function handOver(cluster: string, conversation: string, message: Message): Promise<Delivery | NotStarted> {
    if (!choices.storedEntry() && !choices.hasLooked()) await choices.states()
    await makeWay(cluster, conversation)
    // So that a stored model is on the list before the choice is read.
    const own = runner.engineOf(conversation) ?? records.lane(cluster, conversation)?.engine
    await (choices.entryFor(own) ?? choices.chosenEntry()).catalog.list()
    const refused = runner.isLive(conversation) ? null : await startEngine(cluster, conversation, message.turn)
    if (refused) return refused
    if (records.has(cluster, conversation)) return deliver(cluster, conversation, message)
    // It was removed meanwhile, or somebody else has signed in.
    runner.stop(conversation)
    return { ok: false, reason: 'no-conversation' }
  }

  return async (cluster: string, wanted: string | null, said: SaidByPage): Promise<SendResult> => {
    if (wanted && !records.has(cluster, wanted)) return { ok: false, reason: 'no-conversation' }
    const { text, removed } = scrubHidden(said.text)
    const { id = null, page = null } = said
    const { attachments: tickets = [], ...turn } = said.context ?? {}
    if (!text.trim() && !tickets.length) return { ok: false, reason: 'empty', ...(wanted && { conversation: wanted }) }
    const conversation = wanted ?? records.create(cluster, `conv-${randomId()}`)
    const stops = stopCount(conversation)
    // One after the other: those that come while an engine starts wait for it.
    const taken = await inTurn(() => handOver(cluster, conversation, { text, turn, id, page, tickets }), conversation)
    if (!taken.ok) {
      const isVoid = 'state' in taken || taken.reason === 'empty'
      if (wanted || !isVoid) return 'state' in taken ? taken : { ...taken, conversation }
      // Nothing was ever said in it.
      runner.stop(conversation)
      records.remove(cluster, conversation)
      return taken
    }

    if (removed) log.warn('took', removed, 'hidden characters out of a message for', cluster)
    const { queued, files } = taken
    emit(cluster, conversation, {
      type: 'user-message',
      id,
      text: taken.text,
      queued,
      ...(removed > 0 && { hidden: removed }),
      ...(files.length && { attachments: files.map(({ name, kind }) => ({ name, kind })) }),
    })
    // While the engine was starting there was nothing to stop yet.
    if (stopCount(conversation) !== stops) runner.interrupt(conversation)
    return { ok: true, queued, conversation }
  }
}
