import type { Extension } from '../browser/extension'
import { RUNTIME_WORLD } from '../pages/page'
import type { DrawnBox } from '../windows/shell/boxes'
import type { ShellMessages } from '../windows/shell/page'
import type { Dialogs, Win } from '../types'
import type { StudioWindow } from '../windows/window'

type Answer = Awaited<ReturnType<Dialogs['message']>>

export function createDialogs({
  host,
  extension,
}: {
  /** The window that shows a box: the one asked for if its shell page stands, else one made for the box. */
  host: (parent?: Win) => Promise<{ window: StudioWindow; done: () => void }>
  extension: () => Promise<Extension>
}) {
  const asking = new Map<number, (answer: Answer) => void>()
  let lastId = 0

  const dialogs: Dialogs = {
    async message({ signal, ...box }, parent) {
      const refused: Answer = { button: box.cancelId ?? 0, checked: false }
      if (signal?.aborted) return refused
      const id = ++lastId
      const { window, done } = await host(parent)
      const answer = await new Promise<Answer>((resolve) => {
        asking.set(id, resolve)
        // The box goes with its window.
        window.on('shell-left', () => resolve(window === parent ? { ...refused, unanswered: true } : refused))
        signal?.addEventListener('abort', () => {
          void window.shell(`kelmShell.dismiss(${id})`).catch(() => {})
          resolve(refused)
        })
        const drawn: DrawnBox = { id, ...box }
        window.shell(`kelmShell.ask(${JSON.stringify(drawn)})`).catch(() => resolve(refused))
        window.focus()
      })
      asking.delete(id)
      done()
      return answer
    },

    async open({ multiple = false, filters = [] }, parent) {
      const { window, done } = await host(parent)
      try {
        const accept = filters.flatMap(({ extensions }) => extensions.map((end) => `.${end}`)).join()
        const count = Number(await window.shell(`kelmShell.choose(${multiple}, ${JSON.stringify(accept)})`, true))
        return await Promise.all(Array.from({ length: count }, (_, index) => pathOf(window, index)))
      } finally {
        done()
      }
    },

    save: async ({ name }) => (await extension()).call('askSavePath', name),
  }

  /** Pages never learn where a file lies; the browser tells this process. */
  const pathOf = async (window: StudioWindow, index: number) => {
    const { engine, host: shell } = window.native!
    const file = await engine.frames.evaluate(shell.id, RUNTIME_WORLD, `kelmShell.chosen(${index})`, { byValue: false })
    return (await shell.session.send('DOM.getFileInfo', { objectId: file.objectId! })).path
  }

  return {
    dialogs,
    answered: ({ id, ...answer }: ShellMessages['box']) => asking.get(id)?.(answer),
  }
}
