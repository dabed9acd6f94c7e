import type { DeepLinkPrompt } from '#libs/records'
import { isSafeHost } from '#libs/safe-host'
import type { Router } from 'vue-router'

interface AskedPage {
  confirm(question: string): boolean
  location: Pick<Location, 'assign'>
}

/** A link from outside names a cluster that this device doesn't know: the operator decides. */
export function askToOpen({ host, path }: DeepLinkPrompt, router: Router, page: AskedPage): void {
  const address = `/${host}${path}`
  if (!isSafeHost(host) || !path.startsWith('/') || carriesToken(address, router)) return
  const question = `Open ${host}?\n\nThis link points at a cluster you have not signed into on this device.`
  // A fresh page, so that token, client and address always belong to one cluster.
  if (page.confirm(question)) page.location.assign(address)
}

/** A link must not sign the operator in as somebody else. */
function carriesToken(address: string, router: Router): boolean {
  const { meta, query } = router.resolve(address)
  return Boolean(meta.secret || query.access_token)
}
