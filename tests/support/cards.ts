import type { Frame, Page } from 'playwright-core'

/** The frame of the card that asks the operator. Others may still fade, or wait for a question. */
export async function askingCard(page: Page): Promise<Frame | null> {
  for (const frame of page.frames()) {
    if (!frame.url().includes('/assistant/card/')) continue
    const card = frame.locator('.approval:not(.is-leaving)')
    // It may go any moment.
    if (await card.isVisible().catch(() => false)) return frame
  }
  return null
}
