/*
 * Turns an engine's setup state into the texts and the one button that the panel offers.
 * `setupScreen` first sets aside the states in which the operator can do nothing, then finds how
 * far the setup has come and adds the note for that step. The button and the line about the other
 * engine are chosen separately from the same state, so a new state has to be considered in each of
 * these places.
 */
import type { SetupState, VersionReason } from '#libs/assistant/engines'
import type { engineWords } from '../../transcript/engine-words'

type Words = ReturnType<typeof engineWords>
type State = SetupState | 'checking' | 'unavailable'

interface SetupAction {
  label: string
  action: 'install' | 'sign-in'
}

/** What brings an engine one step nearer to being ready. */
export function setupActionFor(state: State, { program }: Words): SetupAction | null {
  // A program that could not be verified is treated like a missing one. Updating, below, uses the
  // `install` action as well, under another label.
  if (state === 'not-installed' || state === 'untrusted') return { label: `Install ${program}`, action: 'install' }
  if (state === 'version-unchecked') return { label: `Update ${program}`, action: 'install' }
  // `ready`, `checking` and the states without hope end up here with no button.
  return state === 'not-signed-in' ? { label: 'Sign in', action: 'sign-in' } : null
}

/** Nothing that the operator does would help here. */
const WITHOUT_HOPE: Partial<Record<State, string>> = {
  unsupported: 'The assistant is not available on this platform yet. It works in Kelm Studio for macOS and Windows.',
  unavailable: 'The assistant is not available in this window.',
}

function noteOn(state: State, reason: VersionReason, { program, cli, company, plan }: Words): string {
  if (state === 'not-installed') return plan
  if (state === 'untrusted')
    return (
      `${program} was found, but Kelm Studio could not verify its signature or supporting files. ` +
      `Install or update ${cli} from ${company}, then check again.`
    )
  // The reason is read for this state alone. Whatever isn't `refused` is told as a version that is
  // too old.
  if (state === 'version-unchecked')
    return reason === 'refused'
      ? `Kelm Studio switched this version of ${program} off after a check found a problem with it. Update ${program}, then check again.`
      : `This version of ${program} is older than Kelm Studio supports. Update ${program}, then check again.`
  return state === 'not-signed-in'
    ? `What you ask, and the cluster data read to answer it, goes to ${company} under your own account.`
    : ''
}

/**
 * The order has to match that of `texts` in `setupScreen`, because positions in the two lists are
 * compared.
 */
const STEPS: readonly State[] = ['not-installed', 'not-signed-in', 'version-unchecked', 'ready']

export interface SetupScreen {
  title: string
  lead: string
  /** Empty where the operator can do nothing. */
  steps: { text: string; state: 'done' | 'current' | 'ahead' }[]
  /** Stands under the current step. */
  note: string
}

/** What the panel says while its engine isn't ready. */
export function setupScreen(state: State, reason: VersionReason, words: Words): SetupScreen {
  const { name, program, cli } = words
  const hopeless = WITHOUT_HOPE[state]
  if (hopeless) return { title: 'Not available here', lead: hopeless, steps: [], note: '' }
  // For `not-signed-in` this is 1, which makes the steps done and current. `checking` isn't in the
  // list and gives -1, so both steps are ahead; `ready` gives 3, so both are done.
  const reached = STEPS.indexOf(state === 'untrusted' ? 'not-installed' : state)
  const texts = [`${program} is installed on this computer`, `Signed in with your ${name} account`]
  // Takes position 2, the same as its state has in `STEPS`, and so becomes the current step.
  if (state === 'version-unchecked') texts.push(`Update ${program}`)
  return {
    title: 'Set up the assistant',
    lead: `The assistant runs ${cli} on this computer, signed in with your own ${name} account.`,
    steps: texts.map((text, at) => ({ text, state: at < reached ? 'done' : at === reached ? 'current' : 'ahead' })),
    note: noteOn(state, reason, words),
  }
}

/** The offer of the other engine. */
export function otherEngineLine(state: State, { name, program, binary, company }: Words): string {
  if (state === 'ready') return `${name} is ready on this computer.`
  if (state === 'untrusted') return `Or use ${name}: a ${binary} was found, but it is not ${company}'s.`
  if (state === 'not-signed-in') return `Or use ${name}: ${program} is installed, sign in to use it.`
  if (state === 'version-unchecked') return `Or use ${name}: ${program} needs an update.`
  return `Or use ${name}.`
}
