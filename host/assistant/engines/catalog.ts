import type { Logger } from '../../lib/types'
import type { EngineCatalog, EngineModel } from './contract'

/** Asks a program for its models until it has named some, one question at a time. `standIns` are offered meanwhile. */
export function createCatalog(
  ask: () => Promise<EngineModel[]>,
  standIns: readonly EngineModel[],
  log: Logger,
): EngineCatalog {
  let known: EngineModel[] = []
  let asking: Promise<void> | null = null

  async function learn(): Promise<void> {
    try {
      known = await ask()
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
