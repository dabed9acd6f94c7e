import type { CardBridge } from '#libs/assistant/card'
import { createApp } from 'vue'
import ApprovalCard from './ApprovalCard.vue'

declare global {
  /** Only the page of a card has it. */
  var kelmApproval: CardBridge | undefined
}

const bridge = globalThis.kelmApproval
let isDrawn = false

/** Without a question nothing is drawn, and the host process asks in another way. */
async function draw(): Promise<void> {
  if (isDrawn) return
  const question = await bridge?.load().catch(() => null)
  if (!question || isDrawn) return
  isDrawn = true
  createApp(ApprovalCard, { question, bridge }).mount(document.body)
}

// So a card hears of a question that came later than its page.
bridge?.onArm(draw)
void draw()
// Letters that came later would move the buttons.
void document.fonts.load("1em 'IBM Plex Sans Latin'")
