import type { Approval, ApprovalKind } from '#libs/assistant/approvals'
import type { Banner, Notifications } from '#runtime/types'
import type { Logger } from '../../lib/types'
import { oneLine } from '../gate/plans'

/** Anybody near the screen can read a notification, so it has no words of a model, a cluster or the operator. */
const SENTENCES: Partial<Record<ApprovalKind, string>> = {
  plan: 'A plan is waiting for you to start it',
  publish: 'A draft is waiting for you to publish it',
}
const ANY_STEP = 'A step is waiting for your answer'
const LONGEST_NAME = 60

/** Calls an operator who works in another program to a question, which would run out unseen. */
export function createApprovalNudge({
  notifications,
  hasFocus,
  nameOf,
  show,
  askForAttention,
  log,
}: {
  notifications: Notifications
  /** Whether the operator is in one of the studio's windows. */
  hasFocus(): boolean
  /** The operator's name for the cluster, or one that the cluster gave itself. */
  nameOf(cluster: string): string | undefined
  /** Brings the window forward in which the question waits. */
  show(cluster: string, question: string): void
  askForAttention(cluster: string): void
  log: Logger
}) {
  const banners = new Map<string, Banner>()

  function settled(id: string): void {
    banners.get(id)?.close()
    banners.delete(id)
  }

  return {
    /** A question was asked on the cluster. */
    offer(cluster: string, { id, kind }: Pick<Approval, 'id' | 'kind'>): void {
      if (hasFocus()) return
      settled(id)
      const name = oneLine(nameOf(cluster), LONGEST_NAME) || cluster
      const body = `${SENTENCES[kind] ?? ANY_STEP} on ${name}.`
      banners.set(id, notifications.show({ title: 'Kelm Studio is asking', body, click: () => show(cluster, id) }))
      log.info('said that a question is waiting on', cluster)
      askForAttention(cluster)
    },
    /** The question is over, however it ended. */
    settled,
  }
}
