import { FlaskConical, Play, Zap } from '@lucide/vue'
import type { Component } from 'vue'

export type ExecutionMode = 'simulation' | 'debug' | 'production'

interface ModeRow {
  readonly id: ExecutionMode
  readonly label: string
  /** A short description for the bar's menu. */
  readonly hint: string
  readonly description: string
  readonly subtitle: string
  readonly color: string
  readonly icon: Component
  /** Whether the mode works with real data, for which the user needs a special right. */
  readonly isLive: boolean
}

export const EXECUTION_MODES: readonly ModeRow[] = [
  {
    id: 'simulation',
    label: 'Simulation',
    hint: 'Nothing executed · testing',
    description: 'nothing will be executed, testing/debug purpose',
    subtitle: 'Testing/debug mode',
    color: '#6ba5ff',
    icon: Play,
    isLive: false,
  },
  {
    id: 'debug',
    label: 'Staging',
    hint: 'Executed, except storage blocks',
    description: 'everything executed, except storage related blocks',
    subtitle: 'Staging environment',
    color: '#b58cf5',
    icon: FlaskConical,
    isLive: true,
  },
  {
    id: 'production',
    label: 'Production',
    hint: 'Runs as if live',
    description: 'executed as if it was running live',
    subtitle: 'Live execution',
    color: '#f0716a',
    icon: Zap,
    isLive: true,
  },
]

export const modeRow = (id: ExecutionMode): ModeRow => EXECUTION_MODES.find((mode) => mode.id === id)!
