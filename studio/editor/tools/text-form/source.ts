import type { CodeEditor } from '#components/code-editor/code-editor'
import { isObject, textOf } from '#libs/values'
import { computed, shallowReactive } from 'vue'
import type { Cluster } from '../../ground/cluster'
import { compileDiagnostics, countOf, diffSummary, notesIn } from './compile-result'
import * as outcomes from './outcomes'

const POSITIONS = 'kelm:bp-source-positions'

export interface SourceOptions {
  guid: string
  cluster: Pick<Cluster, 'request'>
  editor: Pick<CodeEditor, 'text' | 'setText' | 'setMarks'>
  storage: Pick<Storage, 'getItem' | 'setItem'>
  isReadOnly(): boolean
  /** Sends the last edits of the canvas, since the cluster writes the text from what it has. */
  sendPending(): Promise<boolean>
  /** Called before the cluster changes blocks of the canvas. It answers a function to call afterwards. */
  staging(description: string): () => unknown
}

function readShowPositions(storage: SourceOptions['storage']): boolean {
  try {
    return storage.getItem(POSITIONS) !== '0'
  } catch {
    return true
  }
}

function writeShowPositions(storage: SourceOptions['storage'], isShown: boolean): void {
  try {
    storage.setItem(POSITIONS, isShown ? '1' : '0')
  } catch {
    // Without storage the choice isn't remembered: positions are shown again next time.
  }
}

type Given = Readonly<Record<'lock' | 'update_hashes' | 'source_view', unknown>>

/** A text with edits that aren't staged yet. The other fields let the cluster tell what has changed since. */
export interface EditedSource {
  readonly text: string
  readonly baseline: string
  readonly given: Given
}

/** Exchanges the text of a blueprint between the code editor and the cluster, which knows the language. */
export function createSource(options: SourceOptions) {
  const { guid, cluster, editor, storage, isReadOnly, staging } = options
  const state = shallowReactive({
    loading: false,
    busyWith: '' as '' | 'check' | 'stage' | 'layout' | 'reload',
    loaded: false,
    dirty: false,
    positions: readShowPositions(storage),
    stats: null as unknown,
    message: null as outcomes.SourceOutcome | null,
    diffText: '',
    notes: [] as readonly string[],
  })
  const busy = computed(() => state.loading || state.busyWith !== '')
  const sourceReadOnly = computed(
    () => isReadOnly() || !state.loaded || state.loading || !['', 'check'].includes(state.busyWith),
  )
  let baseline = ''
  /** Values from the last export, which the cluster wants back unchanged. */
  let given: Given

  const path = `blueprints/${encodeURIComponent(guid)}/source`
  async function ask(method: string, to: string, request: object): Promise<Record<string, unknown>> {
    if (!(await options.sendPending())) throw new Error('The last changes on the canvas could not be sent')
    const answer = await cluster.request(method, to, request)
    return isObject(answer) ? answer : {}
  }
  const compile = (mode: 'dry_run' | 'stage', more: object = {}) => {
    const body = { source: editor.text(), lock: given.lock, ...more }
    return ask('POST', path, { query: { [mode]: '1', view: 'staged' }, body })
  }
  const failed = (what: string, error: unknown): outcomes.SourceOutcome => ({
    tone: 'error',
    message: `${what}: ${outcomes.reasonOf(error)}`,
  })

  /** Reads the text from the cluster again. */
  async function exportSource(): Promise<void> {
    if (state.loading) return
    state.loading = true
    try {
      const answer = await ask('GET', path, { query: { view: 'staged', positions: state.positions ? '1' : '0' } })
      const { lock = null, update_hashes = null, source_view, stats = null, warnings } = answer
      given = { lock, update_hashes, source_view: source_view || 'staged' }
      baseline = textOf(answer.source)
      // A text without edits is replaced too: staging an outdated one would undo later changes of the canvas.
      editor.setText(baseline, !state.dirty)
      editor.setMarks([])
      Object.assign(state, { stats, loaded: true, dirty: false, diffText: '', notes: notesIn(warnings), message: null })
    } catch (error) {
      state.loaded = false
      state.message = failed('Could not export this blueprint', error)
    }
    state.loading = false
  }

  function showCompile(answer: Record<string, unknown>): void {
    const { marks, notes } = compileDiagnostics(answer, editor.text())
    editor.setMarks(marks)
    state.notes = notes
    state.diffText = countOf(answer.errors) ? '' : diffSummary(answer.diff)
  }

  /** Runs one task at a time. After a successful change the text is read again, and the outcome stays in sight. */
  async function work(name: 'check' | 'stage' | 'layout', run: () => Promise<outcomes.SourceOutcome>): Promise<void> {
    state.busyWith = name
    const outcome = await run()
    if (name !== 'check' && outcome.tone === 'success') {
      state.busyWith = 'reload'
      await exportSource()
    }
    state.busyWith = ''
    // If reading the text has failed, the message about that stays.
    if (state.loaded) state.message = outcome
  }

  /** Lets the cluster change blocks. */
  async function change(description: string, run: () => Promise<Record<string, unknown>>) {
    const staged = staging(description)
    const answer = await run()
    // The canvas may have to complete the blocks before they are read as text again.
    if (Number(answer.staged) > 0) await staged()
    return answer
  }

  return {
    state,
    busy,
    sourceReadOnly,
    exportSource,

    changed: (): void => void (state.dirty = editor.text() !== baseline),
    edited: (): EditedSource => ({ text: editor.text(), baseline, given }),
    takeEdited(edited: EditedSource): void {
      ;({ baseline, given } = edited)
      state.loaded = true
      editor.setText(edited.text, true)
    },

    async check(): Promise<void> {
      if (busy.value || !state.loaded) return
      await work('check', async () => {
        try {
          const answer = await compile('dry_run')
          showCompile(answer)
          return outcomes.checkOutcome(answer)
        } catch (error) {
          return failed('Check failed', error)
        }
      })
    },

    async stage(): Promise<void> {
      if (busy.value || isReadOnly() || !state.dirty || !state.loaded) return
      await work('stage', async () => {
        try {
          const { update_hashes, source_view } = given
          const answer = await change('Staged text', () => compile('stage', { update_hashes, source_view }))
          showCompile(answer)
          return outcomes.stageOutcome(answer)
        } catch (error) {
          return outcomes.stageRefusal(error)
        }
      })
    },

    async placeUnpositioned(): Promise<void> {
      if (busy.value || state.dirty || isReadOnly() || !state.loaded) return
      await work('layout', async () => {
        try {
          const to = `blueprintactions/layout/${encodeURIComponent(guid)}`
          const answer = await change('Placed blocks', () => ask('POST', to, { body: { unpositioned: true } }))
          return outcomes.placeOutcome(answer)
        } catch (error) {
          return failed('Placing failed', error)
        }
      })
    },

    async togglePositions(): Promise<void> {
      if (busy.value || state.dirty) return
      state.positions = !state.positions
      writeShowPositions(storage, state.positions)
      await exportSource()
    },
  }
}

export type Source = ReturnType<typeof createSource>
