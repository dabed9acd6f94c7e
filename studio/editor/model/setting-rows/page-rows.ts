import { recordsIn } from '#components/format/row'
import { textOf } from '#libs/values'
import type { SettingRow } from '../setting-lines'
import { chosenOr, filledEntries } from './line-texts'
import { supportsStoredTemplate, supportsTemplate } from './type-groups'

/** Lines for the parts of a page, a mail or a component. */
export const PAGE_ROWS: readonly SettingRow[] = [
  {
    shown: ({ block }) => supportsStoredTemplate(block),
    lines: ({ block }) => ({
      icon: 'code',
      text: block.html ? 'Edit template' : 'Write template',
      isLabel: true,
      tap: { popup: 'webTemplateEditor' },
    }),
  },
  {
    shown: ({ block }) => supportsTemplate(block),
    lines: ({ block }) => ({
      ...chosenOr(block.template_name, block.type === 'web_render' ? 'Set Layout' : 'Set Template'),
      isLabel: true,
      tap: { popup: 'template' },
    }),
  },
  {
    shown: ({ block, definition }) => definition.choose_scopes || block.sub_type === 'component_scoped',
    lines: ({ block }) => ({
      icon: 'lock',
      text: `Scopes (${filledEntries(block.scopes).length})`,
      isLabel: true,
      tap: { popup: 'scopes' },
    }),
  },
  {
    shown: ({ block }) =>
      ['uicomponent_rowrender_return', 'uicomponent_modal', 'uicomponent_modal_default'].includes(block.type),
    lines: () => ({ icon: 'code', text: 'Attributes', isLabel: true, tap: { popup: 'uicomponentsAttributes' } }),
  },
  {
    shown: ({ block }) => block.type === 'uistyle_custom',
    lines: ({ block }) =>
      recordsIn(block.styling).map(({ key, value }) => ({
        text: textOf(key),
        value: textOf(value),
        tap: { popup: 'uicomponentsStyles', payload: key },
      })),
  },
  {
    shown: ({ block, definition }) => definition.requires_class && block.type === 'uiclass_fontawesome',
    lines: ({ block }) => ({
      icon: 'palette',
      ...chosenOr(block.value, 'Select icon'),
      isLabel: true,
      tap: { popup: 'uicomponentsClassFontawesome' },
    }),
  },
]
