import { fieldsOf, messageOf } from '#libs/values'
import { LIVE } from '../../agents/tools/tool-classes'
import type { Logger } from '../../lib/types'
import { digestOf } from '../approvals/ledger'
import type { Draft } from './asked-calls'
import { createCall, rewrite, UNREAD, withRevisions } from './call'
import type { CheckOptions } from './checks'
import { holdsNothing } from './draft-fingerprint'
import type { Grant } from './grants'
import type { Questions } from './questions'
import { hasWorked, jsonOf, type Runs } from './runs'

const PUBLISH = 'publish_staged'

/** What a helper has left on a blueprint. */
export interface HelperDraft {
  grant: Grant
  blueprint: string
  /** Of its job. */
  title: string
}

export interface PublishedDraft {
  /** The helper's. */
  conversation: string
  blueprint: string
  ok: boolean
  /** It failed, and may be live all the same. */
  isInDoubt?: boolean
  error?: string
}
export type PublishAnswer = { ok: true; results: PublishedDraft[] } | { ok: false; reason: 'nothing' | 'declined' }

interface Item extends HelperDraft, Draft {
  facts: object
  /** The helper's count of stops when its draft was read. */
  epoch: number
}

/** Publishes the drafts of several helpers after one question, each from the conversation that has staged it. */
export function createDraftPublishing({
  questions,
  runs,
  draftOf,
  laneFacts,
  argumentsFor,
  log,
}: {
  questions: Pick<Questions, 'ask'>
  runs: Runs
  draftOf(grant: Grant, blueprint: string): Promise<Draft>
  /** What the question says of one draft. */
  laneFacts(grant: Grant, blueprint: string): Promise<object>
  argumentsFor: CheckOptions['argumentsFor']
  log: Logger
}) {
  const running = new Map<string, Promise<PublishAnswer>>()

  async function read(draft: HelperDraft): Promise<Item | null> {
    const { grant, blueprint } = draft
    await runs.flush(grant.cluster, blueprint)
    const found = await draftOf(grant, blueprint)
    if (!found.prints.length) return null
    const facts = await laneFacts(grant, blueprint)
    // What is staged may be somebody else's by now.
    if (holdsNothing(facts)) return null
    return { ...draft, ...found, facts, epoch: runs.stopCount(grant.conversation) }
  }

  function factsOf({ grant, blueprint, title, facts }: Item): object {
    const said: Record<string, unknown> = fieldsOf(facts)
    const count = (name: string) => (typeof said[name] === 'number' ? said[name] : 0)
    return {
      conversation: grant.conversation,
      title,
      blueprint,
      readable: said.readable !== false,
      created: count('created'),
      updated: count('updated'),
      removed: count('removed'),
      byOthers: count('byOthers'),
    }
  }

  async function publish(item: Item): Promise<PublishedDraft> {
    const { grant, blueprint, epoch } = item
    const published = { conversation: grant.conversation, blueprint }
    const printsOf = ({ prints }: Draft) => digestOf({ name: PUBLISH, staged: prints })
    const asked = { blueprintGuid: blueprint }
    const call = createCall(grant, PUBLISH, asked, epoch)
    let isSent = false
    call.cls = LIVE
    call.blueprint = blueprint
    /** Within the run, whose step shows in the helper's conversation why a draft was not published. */
    async function lastLook() {
      call.argumentsOf = await argumentsFor(grant.cluster, PUBLISH)
      const args = withRevisions(call, rewrite(call, asked, true), item.revisions)
      const draft = await draftOf(grant, blueprint)
      if (!draft.revisions) throw new Error(UNREAD)
      if (printsOf(draft) !== printsOf(item))
        throw new Error('The draft changed while the operator was looking at it, so it was not published.')
      isSent = true
      return args
    }
    try {
      const result = await runs.run(grant, call.requestWith(asked, lastLook))
      if (hasWorked(result)) return { ...published, ok: true }
      // The core says "committed: false" where it knows that nothing was published.
      return { ...published, ok: false, isInDoubt: fieldsOf(jsonOf(result)).committed !== false }
    } catch (error) {
      log.warn("a helper's draft was not published on", grant.cluster, ':', messageOf(error))
      return { ...published, ok: false, isInDoubt: isSent, error: messageOf(error) }
    }
  }

  async function askAndPublish(asker: Grant, digest: string, items: Item[]): Promise<PublishAnswer> {
    const question = { kind: 'publish-lanes', digest, facts: { drafts: items.map(factsOf) } } as const
    const isApproved = await questions.ask(asker, question).then(
      () => true,
      () => false,
    )
    if (!isApproved) return { ok: false, reason: 'declined' }
    const results: PublishedDraft[] = []
    for (const item of items) results.push(await publish(item))
    return { ok: true, results }
  }

  /** Fails when a draft can't be read before the question. The same request again shares the first one's question. */
  return async (asker: Grant, drafts: readonly HelperDraft[]): Promise<PublishAnswer> => {
    const items: Item[] = []
    for (const draft of drafts) {
      const item = await read(draft)
      if (item) items.push(item)
    }
    if (!items.length) return { ok: false, reason: 'nothing' }
    const digest = digestOf({
      name: PUBLISH,
      args: { drafts: items.map(({ grant, blueprint }) => [grant.conversation, blueprint]) },
      staged: items.flatMap(({ grant, blueprint, prints }) =>
        prints.map((print) => JSON.stringify([grant.conversation, blueprint, print])),
      ),
    })
    const key = `${asker.conversation}\n${digest}`
    const known = running.get(key)
    if (known) return known
    const publishing = askAndPublish(asker, digest, items).finally(() => running.delete(key))
    running.set(key, publishing)
    return publishing
  }
}
