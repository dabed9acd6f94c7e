import { isNoAnswer } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import { shallowReactive } from 'vue'
import { deleting, reasonOf } from '../../form/refusal'
import { guidOf } from '../../format/row'
import type { Row } from '../types'

export interface RemovalOptions {
  remove(guid: string): Promise<unknown>
  /** The name by which the operator knows a record. */
  nameOf(guid: string): string
  /** Called after each record that is deleted. */
  removed(guid: string): void
  /** Called after all of them are deleted. */
  done(): void
}

const log = new Logger('Advanced Table')
const NONE = { guid: '', error: '' }

/** Deleting records, always after a question. */
export function createRemoval({ remove, nameOf, removed, done }: RemovalOptions) {
  const rest = () => void Object.assign(removal, { deleteRow: NONE, error: '', askingSelection: false })
  const removal = shallowReactive({
    /** The row that asks whether to delete it, or tells why it could not be. */
    deleteRow: NONE,
    /** Does the list ask whether to delete the selection? `error` is why that failed. */
    askingSelection: false,
    error: '',
    deleting: false,

    deleteResultRow(row: Row): void {
      if (removal.deleting) return
      removal.cancel()
      removal.deleteRow = { guid: guidOf(row), error: '' }
    },

    askSelection(): void {
      if (removal.deleting) return
      removal.cancel()
      removal.askingSelection = true
    },

    /** Takes a question back. A deletion that has begun goes on, and its refusal has to be shown. */
    cancel(): void {
      if (!removal.deleting) rest()
    },

    /** Deletes records one after another, up to the first that the cluster refuses. */
    async deleteResult(guids: readonly string[]): Promise<void> {
      if (removal.deleting) return
      removal.deleting = true
      let count = 0
      try {
        for (const guid of guids) {
          await deleting(() => remove(guid))
          removed(guid)
          count++
        }
        rest()
        done()
      } catch (failure) {
        const error = reasonOf(failure, 'change')
        log.error('Could not delete due', messageOf(failure))
        if (removal.deleteRow.guid) removal.deleteRow = { ...removal.deleteRow, error }
        else {
          const fate = isNoAnswer(failure) ? 'may not have been' : 'could not be'
          removal.error = `${count} of ${guids.length} deleted. ${nameOf(guids[count]!)} ${fate}: ${error}`
        }
      } finally {
        removal.deleting = false
        removal.askingSelection = false
      }
    },
  })
  return removal
}

export type Removal = ReturnType<typeof createRemoval>
