import { setupPopups } from '../block/head/setup-popups'
import type { ActionRecord, ActionTypeDefinition } from '../model/records'
import { isComposing, isKeyboardFree } from '../unseen-field'

const FIRST_POPUPS: Readonly<Record<string, string>> = {
  state_page: 'scopes',
  web_page: 'url',
  web_action: 'webActionName',
  array_values_default: 'addValueModal',
  fieldvalidation_get_single: 'fieldvalidation',
  fieldvalidation_get_multiple: 'fieldvalidation',
}

/** The popups with which a new block asks for what it can't do without. */
export function firstPopups(block: ActionRecord, definition: ActionTypeDefinition): string[] {
  const needsStorage = definition.require_storage_selector && !block.storages?.length
  const needsField = definition.field_selector && !block.bp_field
  const popup = FIRST_POPUPS[block.type] ?? (needsField ? 'bpfields' : undefined)
  return [...setupPopups({ block, definition }), ...(needsStorage ? ['storages'] : []), ...(popup ? [popup] : [])]
}

/** Blocks get their elements one after another: the field may take a moment to come. */
const LOOK_MS = 100
const LOOKS = 10

/** What a new block asks for takes the keyboard, but for a word that is being written: that ends first. */
export function createFirstFocus(page: Document = document) {
  let timer: ReturnType<typeof setTimeout> | undefined

  function later(take: () => void): void {
    clearTimeout(timer)
    timer = setTimeout(() => {
      timer = undefined
      takeKeyboard(take)
    }, LOOK_MS)
  }
  const takeKeyboard = (take: () => void): void => (isComposing(page) ? later(take) : take())

  /** Into the block's value, unless the operator has the keyboard elsewhere by then. */
  function focusFieldAtAction(guid: string, looks = LOOKS): void {
    later(() => {
      const field = page.getElementById(`input-${guid}`)
      if (!field && looks > 1) focusFieldAtAction(guid, looks - 1)
      else if (field && isKeyboardFree(page)) field.focus({ preventScroll: true })
    })
  }

  return { takeKeyboard, focusFieldAtAction, isLooking: () => timer !== undefined, dispose: () => clearTimeout(timer) }
}
