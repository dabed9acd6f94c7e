import { CodeXml, Layers, Lock, LogIn, Mail, PanelsTopLeft, Shield } from '@lucide/vue'
import type { Component } from 'vue'

export interface TemplateType {
  readonly type: string
  readonly title: string
  readonly description: string
  readonly icon: Component
  /** The type is offered only on clusters that can show such pages. */
  readonly needs?: 'webPages' | 'uiComponents'
}

/** The kinds of templates that can be made, in the order in which they are offered. */
export const TEMPLATE_TYPES: readonly TemplateType[] = [
  {
    type: 'web',
    title: 'Web Template',
    icon: CodeXml,
    needs: 'webPages',
    description: 'Layouts and shared partials for web pages',
  },
  {
    type: 'uistate',
    title: 'UI State Template',
    icon: Layers,
    description: 'Front-end state applications templates',
  },
  {
    type: 'ui',
    title: 'UI Component Template',
    icon: PanelsTopLeft,
    needs: 'uiComponents',
    description: 'Front-end uicomponent applications templates',
  },
  { type: 'login', title: 'Login Template', icon: LogIn, description: 'Customize authentication interfaces' },
  { type: 'security', title: 'Security Template', icon: Shield, description: 'Configure security-related interfaces' },
  {
    type: 'passwordreset',
    title: 'Password Reset Template',
    icon: Lock,
    description: 'Design password recovery flows',
  },
  { type: 'email', title: 'Email Template', icon: Mail, description: 'Create custom email notifications' },
]

/** The types of which a cluster needs one template at most, so that the type will do as its name. */
const NAMED_AS_TYPE = new Set(['login', 'security', 'passwordreset', 'passwordresetemail', 'email'])
export const firstName = (type: string): string => (NAMED_AS_TYPE.has(type) ? type : '')

const GENERIC = new Set(['base', 'ui', 'stateui'])

/** The markup that a new template of the type begins with, of all that the cluster has for that. */
export function firstHtml(type: string, defaults: readonly { type?: unknown; html?: unknown }[]): string {
  if (type === 'web') return ''
  const isOwn = (other: unknown) => (NAMED_AS_TYPE.has(type) ? other === type : GENERIC.has(String(other)))
  return String(defaults.findLast((entry) => isOwn(entry.type))?.html ?? '')
}
