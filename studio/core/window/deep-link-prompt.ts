import type { DeepLinkPrompt } from '#libs/records'
import { isSafeHost } from '#libs/safe-host'
import type { Router } from 'vue-router'
import type { Question } from '../dialogs/question'

/** Asks the operator before a link from outside opens a cluster that this device doesn't know. */
export async function askToOpen(
  { host, path }: DeepLinkPrompt,
  {
    router,
    ask,
    load,
  }: {
    router: Router
    ask(question: Question): Promise<boolean>
    load(address: string): void
  },
): Promise<void> {
  const address = `/${host}${path}`
  if (!isSafeHost(host) || !path.startsWith('/') || carriesToken(address, router)) return
  const agreed = await ask({
    title: `Open ${host}?`,
    text: 'This link points at a cluster you have not signed into on this device.',
    yes: 'Open',
    unexpected: true,
  })
  // A fresh page, so that token, client and address always belong to one cluster.
  if (agreed) load(address)
}

/** Would the link sign the operator in as somebody else? */
function carriesToken(address: string, router: Router): boolean {
  const { meta, query } = router.resolve(address)
  return Boolean(meta.secret || query.access_token)
}
