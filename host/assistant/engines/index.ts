import { claudeEngine } from './claude/engine'
import { codexEngine } from './codex/engine'
import type { Engine } from './contract'

/** In the order in which they are offered. */
export const ENGINES: readonly Engine[] = [claudeEngine, codexEngine]

export const engineById = (id: string): Engine | null => ENGINES.find((engine) => engine.id === id) ?? null
