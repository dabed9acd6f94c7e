import type { InjectionKey } from 'vue'

/** The parts of a form that its fields need. */
export interface FormContext {
  isMarked(name: string): boolean
  isInvalid(name: string): boolean
  reasonAt(name: string, rule?: string): string
}

export const FORM: InjectionKey<FormContext> = Symbol('form')
