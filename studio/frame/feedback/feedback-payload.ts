import { Bug, Lightbulb, MessageCircle, WandSparkles } from '@lucide/vue'

export const FEEDBACK_TYPES = [
  { value: 'bug', label: 'Bug', icon: Bug },
  { value: 'feature', label: 'Feature', icon: Lightbulb },
  { value: 'improvement', label: 'Improvement', icon: WandSparkles },
  { value: 'general', label: 'General', icon: MessageCircle },
] as const

export type FeedbackType = (typeof FEEDBACK_TYPES)[number]['value']

export const SUBJECT_MAX = 100
export const MESSAGE_MAX = 2000
const MESSAGE_MIN = 11

/** The text that the operator writes. */
export interface FeedbackText {
  type: FeedbackType
  subject: string
  message: string
}

/** The feedback as the cluster gets it. */
export interface FeedbackRecord extends FeedbackText {
  context?: { path: string; hostname: string; app_version?: string }
  blueprint_title?: string
  debug_logs?: string
}

export interface FeedbackParts extends FeedbackText {
  includeContext: boolean
  path: string
  host: string
  appVersion: string
  blueprintTitle: string
  /** The log as the operator could review it; null for none. */
  debugLog: string | null
}

export function buildFeedbackPayload(parts: FeedbackParts): FeedbackRecord {
  const { type, subject, message, includeContext, path, host, appVersion, blueprintTitle, debugLog } = parts
  return {
    type,
    subject,
    message,
    ...(includeContext && { context: { path, hostname: host, ...(appVersion && { app_version: appVersion }) } }),
    ...(blueprintTitle && { blueprint_title: blueprintTitle }),
    ...(debugLog?.trim() && { debug_logs: debugLog }),
  }
}

/** The number of characters that a message still needs, once it was begun. */
export function charsNeeded(message: string): number {
  const { length } = message.trim()
  return length === 0 ? 0 : Math.max(0, MESSAGE_MIN - length)
}

export const isComplete = ({ subject, message }: FeedbackText): boolean =>
  subject.trim() !== '' && message.trim().length >= MESSAGE_MIN

export const sizeLabel = (chars = 0): string => (chars < 1024 ? `${chars} bytes` : `${Math.round(chars / 1024)} KB`)
