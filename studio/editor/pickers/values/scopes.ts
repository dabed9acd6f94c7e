import { Lock, LockOpen, Plus } from '@lucide/vue'
import { anything, record } from '../../model/readers'
import type { Pick } from '../choice/pick'

const BUILT_IN: Readonly<Record<string, string>> = {
  '*loggedin': 'Only authenticated users can access the page.',
  '*public': 'Anyone can access the page, no login required.',
  '*': 'Wildcard — matches every scope.',
  admin: 'Only administrators can access the page.',
}

export const readScopes = record<{ readonly scopes?: unknown }>({ scopes: anything })

export const scopeName = (text: string): string => text.replaceAll(' ', '_').toLowerCase()

/** The scopes to choose from: those that blocks have, after the built-in ones if no text is searched. */
export const scopesOf = (blocks: readonly { readonly scopes?: unknown }[], text: string): string[] => [
  ...new Set([
    ...(text ? [] : Object.keys(BUILT_IN)),
    ...blocks
      .flatMap(({ scopes }) => (Array.isArray(scopes) ? scopes : []))
      .filter((scope): scope is string => typeof scope === 'string'),
  ]),
]

export function scopePicks(
  found: readonly string[],
  text: string,
  own: readonly string[],
  { add, remove }: { add(scope: string): unknown; remove(scope: string): unknown },
): Pick[] {
  const typed = scopeName(text)
  const isNew = typed !== '' && !found.some((scope) => scope.toLowerCase() === typed)
  const others = found.filter((scope) => !own.includes(scope))
  const wanted = others.find((scope) => scope.toLowerCase() === typed) ?? others[0]
  const row = (name: string) => ({ key: name, icon: ['public', '*public'].includes(name) ? LockOpen : Lock, name })
  return [
    ...(found.length ? own : []).map((name): Pick => ({
      ...row(name),
      isChosen: true,
      verb: 'remove',
      choose: () => remove(name),
      text: 'This scope is currently active. Tap to remove.',
    })),
    ...(isNew
      ? [
          {
            ...({
              key: 'new',
              kind: 'offer',
              icon: Plus,
              name: text,
              takesEnter: true,
              choose: () => add(typed),
            } as const),
            text: 'Creating a new scope with this unique name, just hit enter!',
          },
        ]
      : []),
    ...others.map((name): Pick => ({
      ...row(name),
      takesEnter: !isNew && name === wanted,
      choose: () => add(name),
      text: own.length ? 'Tap to use this scope' : (BUILT_IN[name] ?? 'Tap to use this scope'),
    })),
  ]
}
