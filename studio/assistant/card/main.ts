import type { CardBridge } from '#libs/assistant/card'
import { createApp } from 'vue'
import ApprovalCard from './ApprovalCard.vue'

declare global {
  /** Only the page of a card has it. */
  var kelmApproval: CardBridge | undefined
}

// Without a question nothing is drawn, and the host process asks in another way.
const question = await globalThis.kelmApproval?.load().catch(() => null)
if (question) createApp(ApprovalCard, { question, bridge: globalThis.kelmApproval }).mount(document.body)
