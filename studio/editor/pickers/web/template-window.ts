import { textOf } from '#libs/values'
import { defineAsyncComponent, defineComponent, onMounted, shallowRef, watch, type PropType } from 'vue'
import type { Drafts } from '../../edits/drafts/drafts'
import { TEXT_IS_BACK } from '../../edits/drafts/typed-texts'
import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import { useEditor } from '../../use-editor'

const TemplateEditor = defineAsyncComponent(() => import('./TemplateEditor.vue'))

export interface WrittenTemplate {
  /** The block as it was when its template was opened. */
  readonly block: ActionRecord
  /** The template that the text began with. */
  readonly initial: string
  readonly html: string
}

export type TemplateWindowOptions = Pick<Foundation, 'notify' | 'panels'> & { drafts: Pick<Drafts, 'typedBefore'> }

/** The key under which the text is kept for the case of a crash. */
export const TEMPLATE = 'template'

/** The window in which a template is written. The typed text stays there, whatever happens to the block. */
export function createTemplateWindow({ drafts, notify, panels }: TemplateWindowOptions) {
  const template = shallowRef<WrittenTemplate | null>(null)
  panels.push({ component: TemplateEditor, shown: () => template.value })
  watch(
    () => drafts.typedBefore.get(TEMPLATE),
    (typed) => {
      if (!typed || template.value) return
      template.value = typed as WrittenTemplate
      notify(TEXT_IS_BACK)
    },
  )
  return template
}

/** Opens that window when it is asked for as a popup of the block. */
export const OpenTemplate = defineComponent({
  name: 'OpenTemplate',
  inheritAttrs: false,
  props: { action: { type: Object as PropType<ActionRecord>, required: true } },
  emits: ['toggle'],
  setup({ action }, { emit }) {
    const { popups } = useEditor()
    onMounted(() => {
      const html = textOf(action.html)
      popups.template.value ??= { block: action, initial: html, html }
      emit('toggle')
    })
    return () => null
  },
})
