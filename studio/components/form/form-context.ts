import type { InjectionKey } from 'vue'

/** What the fields of a form page know of their form. */
export interface FormContext {
  isMarked(name: string): boolean
  isInvalid(name: string): boolean
  reasonAt(name: string, rule?: string): string
}

export const FORM: InjectionKey<FormContext> = Symbol('form')
