import { LayoutTemplate, Plus } from '@lucide/vue'
import { meta } from '../../model/read-block'
import { record, text as readText } from '../../model/readers'
import type { ActionRecord } from '../../model/records'
import type { Pick } from '../choice/pick'

export interface TemplateRecord {
  readonly _meta?: { readonly guid?: string }
  readonly name?: string
}
export const readTemplate = record<TemplateRecord>({ _meta: meta, name: readText })

const TYPES: Readonly<Record<string, string>> = {
  relaymailconnection_send_email: 'email',
  state_render_page: 'uistate',
  template_document: 'email',
  web_render: 'web',
}
const MAILS = ['function_email_postmark', 'function_email_queue_postmark']
/** Since this version mail templates have a type of their own. Older clusters keep them among those of pages. */
const HAS_MAIL_TEMPLATES = 110_513

/** The type of template that a block is filled from. */
export const templateTypeFor = (block: string, coreVersion: number): string =>
  TYPES[block] ?? (MAILS.includes(block) && coreVersion >= HAS_MAIL_TEMPLATES ? 'email' : 'ui')

export interface TemplateSteps {
  pick(template: TemplateRecord): unknown
  remove(): unknown
  /** Leaves for the page on which a template is made. */
  create(): unknown
}

export function templatePicks(
  found: readonly TemplateRecord[],
  text: string,
  { template_guid: guid, template_name: name }: ActionRecord,
  { pick, remove, create }: TemplateSteps,
): Pick[] {
  const offered: Pick = {
    key: 'new',
    kind: 'offer',
    icon: Plus,
    choose: create,
    name: text ? `${text} is not a template` : 'There is no template yet',
    text: 'Just hit enter to create one!',
  }
  if (!found.length) return [offered]
  const current: Pick = {
    // Enter in the search field doesn't take this row, since it looks for another template.
    key: 'current',
    kind: 'more',
    icon: LayoutTemplate,
    name: String(name),
    isChosen: true,
    text: 'Tap to remove this template',
    verb: 'remove',
    choose: remove,
  }
  const others = found.filter(({ _meta }) => _meta?.guid && _meta.guid !== guid)
  return [
    ...(guid && name ? [current] : []),
    ...others.map((template): Pick => ({
      key: template._meta!.guid!,
      part: '',
      icon: LayoutTemplate,
      name: template.name ?? '',
      text: 'Tap to choose this template',
      choose: () => pick(template),
    })),
  ]
}
