import { claudeEngine } from './claude/engine'
import type { Engine } from './contract'

/** In the order in which they are offered. */
export const ENGINES: readonly Engine[] = [claudeEngine]

export const engineById = (id: string): Engine | null => ENGINES.find((engine) => engine.id === id) ?? null
