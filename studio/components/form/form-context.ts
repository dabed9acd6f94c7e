import type { InjectionKey } from 'vue'

/** What the fields of a form page know of their form. */
export interface FormContext {
  readonly changed: ReadonlySet<string>
  isInvalid(name: string): boolean
}

export const FORM: InjectionKey<FormContext> = Symbol('form')
