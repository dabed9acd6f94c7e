import type { Router } from 'vue-router'
import { textsOn } from '#core/session/texts-here'
import { eventhub } from '#core/events/eventhub'
import { notify } from '#core/notices/notify'

const ID = 'left-texts'

/** Tells the operator when a closed window has left unsaved text on another page. */
export async function tellOfLeftTexts({ push }: Pick<Router, 'push'>): Promise<void> {
  const here = location.pathname
  const texts = textsOn(here)
  const page = (await texts.pages()).find((address) => address.startsWith('/') && address !== here)
  await texts.close()
  if (!page) return
  notify({
    id: ID,
    title: 'Unsaved text is waiting for you',
    text: 'You typed it on another page. Click here to go on with it.',
    tone: 'blue',
    seconds: 15,
    async click() {
      const failure = await push(page)
      if (!failure) eventhub.emit('notifications:close', { id: ID })
    },
  })
}
