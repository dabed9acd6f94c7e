import { eventhub, type Eventhub } from '../events/eventhub'
import { html } from '../text/html'

export interface Notice {
  /** Shown in bold above the text. */
  title?: string
  text?: string
  tone: 'green' | 'yellow' | 'red' | 'blue' | 'deactivated'
  seconds?: number
  /** A later notice with the same name takes its place. */
  id?: string
  /** A press on the notice leads to what it is about. */
  click?: () => void
}

/** For so many seconds a notice stands where nobody says otherwise. */
export const NOTICE_S = 8

export const createNotify =
  (hub: Pick<Eventhub, 'emit'>) =>
  ({ title, text, tone, seconds = NOTICE_S, id, click }: Notice): void => {
    const heading = title && html`<strong>${title}</strong>${text && html`<br />`}`
    hub.emit('notifications:open', {
      id,
      click,
      timeout: seconds,
      body: html`${heading}${text}`,
      classes: `notification-${tone}`,
    })
  }

/** Shows the operator a notice that asks for nothing. Its text is never read as markup. */
export const notify = createNotify(eventhub)
