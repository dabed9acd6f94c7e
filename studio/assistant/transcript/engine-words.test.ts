/*
 * Pins the exact English that the transcript's wording functions produce, together with the step
 * summaries and labels from tool-sentences. One table drives a single test body: each row holds a
 * finished sentence and the text expected for it. The rows lean towards edges such as inherited
 * property names, malformed versions, negative numbers and rounding across a unit.
 */
import { expect, test } from 'vitest'
import {
  errorSentence,
  limitSummary,
  newFeaturesSentence,
  resetsInText,
  tokenCountText,
  workDurationText,
} from './engine-words'
import { doneSummary, toolLabel } from './tool-sentences'

/**
 * A fixed moment in milliseconds, passed in as `now` so that the results don't depend on the
 * clock.
 */
const NOW = Date.UTC(2027, 0, 1)
/**
 * Reset times are in seconds since the epoch while `NOW` is in milliseconds, hence the division.
 */
const inMinutes = (minutes: number) => NOW / 1000 + minutes * 60

// The functions run while this table is being built, before any test starts, so one that throws
// fails the whole file instead of one row. 'toString' and 'constructor' are there because every
// plain object inherits them: a lookup without an own-property check would find a function.
test.each<[string, string]>([
  [
    errorSentence('engine-new-tool', { engine: 'codex', version: '1.2.3', item: 'web_search' }),
    "Codex 1.2.3 tried a tool Kelm Studio hasn't checked yet (web_search), so this answer was stopped. It stays off until Kelm Studio has checked it.",
  ],
  [
    errorSentence('engine-new-tool', { engine: 'codex', version: 'latest', item: '9lives', soon: true }),
    "Codex tried a tool Kelm Studio hasn't checked yet, so this answer was stopped. New tools are usually cleared within a few hours.",
  ],
  [errorSentence('signed-out', { engine: 'toString' }), "You're signed out of Claude. Sign in to continue."],
  [errorSentence('constructor'), 'The assistant stopped unexpectedly. Send your message again to continue.'],
  [
    newFeaturesSentence({ version: '1.2.3', count: 2 }),
    'Codex 1.2.3 brought 2 new features. Kelm Studio switched them off until they are checked.',
  ],
  [newFeaturesSentence({ state: 'kept', kept: 1 }), '1 new feature is on in this conversation from your next message.'],
  [
    limitSummary({ percent: 42, resetsAt: inMinutes(125), windowMins: 300 }, NOW),
    '42% of session limit · Resets in 2 hr 5 min',
  ],
  [limitSummary({ percent: 42, resetsAt: inMinutes(-1), windowMins: null }, NOW), ''],
  [limitSummary({ percent: 42, resetsAt: null, windowMins: 10_080 }, NOW), '42% of weekly limit'],
  [resetsInText(inMinutes(0.4), NOW), 'less than a minute'],
  [resetsInText(inMinutes(1500), NOW), '1 day 1 hr'],
  [resetsInText(inMinutes(120), NOW), '2 hr'],
  [tokenCountText(999), '999'],
  [tokenCountText(1500), '1.5k'],
  [tokenCountText(200_000), '200k'],
  [tokenCountText(-1), '0'],
  [workDurationText(59_400), '59 s'],
  [workDurationText(59_600), '1 min'],
  [workDurationText(3_661_000), '1 h 1 min'],
  [workDurationText(-1), ''],
  [
    doneSummary(['get_blueprint', 'search_blocks', 'stage_flow', 'stage_flow', 'validate_flow', 'unheard_of']),
    'Read 1 thing on the cluster, looked up 1 topic, staged 2 changes',
  ],
  [doneSummary(['trace_start']), 'Worked it out'],
  [toolLabel('source_edit') + toolLabel('Source_Read') + toolLabel('a'.repeat(49)), 'patch'],
])('says %j', (said, expected) => {
  expect(said).toBe(expected)
})
