import { inject, type InjectionKey } from 'vue'
import type { Editor } from './editor'

export const EDITOR: InjectionKey<Editor> = Symbol('editor')

/** The editor, for components below `BlueprintView`. All other code is handed what it needs. */
export function useEditor(): Editor {
  const editor = inject(EDITOR)
  if (!editor) throw new Error('This component belongs on the blueprint editor')
  return editor
}
