/*
 * The words of this folder. Each means the same in all of its files.
 *
 * A block is "gone" when the cluster no longer has it. A page or a connection has "ended". What happened while this
 * window had no connection is "unheard", and the canvas is "behind" until the blocks were read again. An edit is "kept"
 * while this device has it too, for the next page.
 */
import type { ActionRecord } from '../../model/records'

// A block is written whole, and by many windows: so there are several copies of it at the same time.

/** As this canvas shows it, whoever changed it last. */
export type Shown = ActionRecord
/** With an edit from here that the cluster lacks. */
export type Own = ActionRecord
/** As somebody else wrote it: a colleague, an agent, or the operator in another window. */
export type Theirs = ActionRecord
/** The copy on which an edit was made. What differs between the two is the edit. */
export type Base = ActionRecord
/** Their copy, completed with what others had done before it and its author hadn't heard of. */
export type Complete = ActionRecord
/** Their copy with the own edit on top. Of two values for one field the own one counts. */
export type Joined = ActionRecord

/**
 * How far the newest edit of a block is on its way to the cluster. One that is waiting or sent is "on its way", and
 * with the held ones it is "pending": the canvas is ahead of the cluster.
 */
export type EditState =
  /** Goes with the next write. */
  | 'waiting'
  /** The write has no answer yet. */
  | 'sent'
  /** The cluster refused it, or a block that is wired to it. It stays in this window, to be repaired or reset. */
  | 'held'

/** A write without an answer is "given up" after a while, and its blocks are sent again. */
export interface GivenUp {
  readonly copy: ActionRecord
  /** None where an earlier page has sent it. */
  readonly base?: Base
  /** From then on the cluster may still carry it out. If it does, the write is "late": newer ones came before it. */
  readonly since: number
}

/** Who has changed a block, by the connection from which the cluster got the change. */
export type Source =
  /** This window, also by a connection that it had before. */
  | 'here'
  /** A page of the operator that has ended, and whose edits this one has taken over. */
  | 'earlier page'
  /** Another window, most often a colleague's. */
  | 'colleague'
  /** No window: the cluster itself, which saved or went back to a snapshot, or an agent. */
  | 'cluster'
  /** The cluster, which goes back to a snapshot because this window asked for it. */
  | 'own restore'
