import { messageOf } from '#libs/values'
import { childEnv } from './child-environment'
import type { CatalogOptions, EngineCatalog, EngineModel } from './contract'
import { startProgram } from './program'
import type { Program } from './program'

/** How a program is asked for its models. No message is sent for this, and no model hears of it. */
export interface ModelQuestion {
  args: readonly string[]
  withinMs: number
  /** Offered until the program has named some. */
  standIns: readonly EngineModel[]
  /** Asks, and answers what takes the program's lines. */
  ask(write: Program['write'], answer: (models: EngineModel[]) => void): (lines: string[]) => void
}

/** Asks a program until it has named some models, one question at a time. */
export function createCatalog(
  { spawn, engine, cwd, parentEnv, log }: CatalogOptions,
  { args, withinMs, standIns, ask }: ModelQuestion,
): EngineCatalog {
  let known: EngineModel[] = []
  let asking: Promise<void> | null = null

  async function modelsOf(file: string): Promise<EngineModel[]> {
    let end = (): void => {}
    let timer: NodeJS.Timeout | undefined
    try {
      return await new Promise<EngineModel[]>((answer) => {
        const giveUp = (): void => answer([])
        timer = setTimeout(() => {
          log.warn('the engine did not say which models it has')
          giveUp()
        }, withinMs)
        const options = { cwd, env: childEnv(parentEnv, '') }
        const program = startProgram(spawn, file, args, options, {
          lines: (lines) => hear(lines),
          stderr() {},
          error: giveUp,
          exit: giveUp,
        })
        end = program.end
        const hear = ask(program.write, answer)
      })
    } catch (error) {
      log.warn('could not ask the engine for its models:', messageOf(error))
      return []
    } finally {
      clearTimeout(timer)
      end()
    }
  }

  async function learn(): Promise<void> {
    try {
      const found = await engine()
      known = found ? await modelsOf(found.path) : []
      if (known.length > 0) log.info('the engine offers', known.length, 'models')
    } finally {
      asking = null
    }
  }
  const current = (): EngineModel[] => (known.length > 0 ? known : [...standIns])

  return {
    async list() {
      if (known.length === 0) await (asking ??= learn())
      return current()
    },
    known: () => known.length > 0,
    current,
  }
}
