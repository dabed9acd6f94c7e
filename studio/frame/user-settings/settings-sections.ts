import { Info, MessageCircle, Palette, User } from '@lucide/vue'
import type { Component } from 'vue'

export type SectionId = 'account' | 'appearance' | 'feedback' | 'about'

interface SettingsCard {
  id: string
  desktopOnly?: true
}

export interface SettingsSection {
  id: SectionId
  icon: Component
  label: string
  title: string
  description: string
  cards: readonly SettingsCard[]
}

export const SETTINGS_SECTIONS: readonly SettingsSection[] = [
  {
    id: 'account',
    icon: User,
    label: 'Account',
    title: 'Account',
    description: 'The account you are signed in with on this cluster.',
    cards: [{ id: 'profile' }, { id: 'security' }],
  },
  {
    id: 'appearance',
    icon: Palette,
    label: 'Appearance',
    title: 'Appearance',
    description: 'How Kelm Studio looks on this computer.',
    cards: [{ id: 'theme' }, { id: 'cluster-bar' }],
  },
  {
    id: 'feedback',
    icon: MessageCircle,
    label: 'Feedback',
    title: 'Send Feedback',
    description: 'Thoughts, suggestions or issues you are running into.',
    cards: [{ id: 'form' }, { id: 'debug-log', desktopOnly: true }],
  },
  {
    id: 'about',
    icon: Info,
    label: 'About',
    title: 'About',
    description: 'The version you are running, its updates and what changed.',
    cards: [
      { id: 'app' },
      { id: 'updates', desktopOnly: true },
      { id: 'changelog' },
      { id: 'logs', desktopOnly: true },
      { id: 'help' },
    ],
  },
]

export function settingsSections({ desktop, feedback }: { desktop: boolean; feedback: boolean }): SettingsSection[] {
  return SETTINGS_SECTIONS.filter(({ id }) => id !== 'feedback' || feedback).map((section) => ({
    ...section,
    cards: section.cards.filter(({ desktopOnly }) => !desktopOnly || desktop),
  }))
}

/** The section asked for, else the first. */
export const pickSection = (id: unknown, sections: readonly SettingsSection[]): SectionId | undefined =>
  (sections.find((section) => section.id === id) ?? sections[0])?.id
