const WRITE = { method: 'PUT', path: 'blueprintactions/bulkunsaved', times: 1 }
const FAULTS = [
  { ...WRITE, code: 'INTERNAL_ERROR' },
  { ...WRITE, code: 'VALIDATION_FAILED', fields: { items: [{ index: 0, errors: [{ code: 'invalid_pin' }] }] } },
  { ...WRITE, delay: 900 },
  { method: 'POST', path: 'blueprintactions', delay: 500, times: 1 },
]

/** What the answer begins refuses, delays and drops until its own answer is called. */
export function createTrouble(control: (name: string, body?: object) => unknown, turn = 0) {
  return (): (() => Promise<void>) => {
    const over = new AbortController()
    async function go(): Promise<void> {
      for (; !over.signal.aborted; turn++) {
        await new Promise((resolve) => setTimeout(resolve, 700))
        if (turn % 7 === 6) await control('drop')
        else await control('fail', FAULTS[turn % FAULTS.length])
      }
      await control('calm')
    }
    const trouble = go()
    return () => {
      over.abort()
      return trouble
    }
  }
}
