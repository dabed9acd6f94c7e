import type { InjectionKey } from 'vue'

/** Each open popup tells here whether it holds typed text that would be lost with the page. */
export const TYPED_TEXTS: InjectionKey<Set<() => boolean>> = Symbol('typed texts')
