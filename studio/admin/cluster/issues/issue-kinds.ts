import { Database, FileSpreadsheet, RefreshCw, TriangleAlert } from '@lucide/vue'
import type { Component } from 'vue'

export interface IssueKind {
  title: string
  /** The part between backticks is code. */
  text: string
  severity: string
  tone: 'bad' | 'warn' | 'info'
  icon: Component
  advice: { title: string; text: string }
}

const KINDS: ReadonlyMap<string, IssueKind> = new Map(
  Object.entries<IssueKind>({
    infinite_loop: {
      title: 'Looped function execution detected',
      text: 'A function is calling itself repeatedly without proper termination conditions. This can lead to excessive resource consumption and potential system instability. Functions should have clear exit conditions to prevent infinite recursion.',
      severity: 'Critical',
      tone: 'bad',
      icon: RefreshCw,
      advice: {
        title: 'Check for recursive function calls',
        text: 'Review the blueprint function for self-referencing calls without proper exit conditions. Add appropriate termination checks to prevent infinite recursion.',
      },
    },
    huge_payload: {
      title: 'Should shrink queue payloads',
      text: 'Large payload sizes have been detected in queue operations. Oversized payloads may cause system slowdowns, increased memory usage, and reduced performance. Consider optimizing the data being transferred to include only necessary information.',
      severity: 'Warning',
      tone: 'warn',
      icon: Database,
      advice: {
        title: 'Optimize payload size',
        text: "Consider filtering or paginating data before passing it to the queue. Remove unnecessary fields and limit the data to what's actually needed for processing.",
      },
    },
    all_updates_failed: {
      title: 'Some document updates failed',
      text: 'Document updates are failing due to mismatching `guid` information or validation errors. Ensure that document references are correct and that update operations target valid documents.',
      severity: 'Error',
      tone: 'bad',
      icon: FileSpreadsheet,
      advice: {
        title: 'Verify document GUIDs',
        text: "Ensure that document updates include the correct GUID references. Check for mismatches between the target document and the update operation's identifier.",
      },
    },
  }),
)

const OTHER = {
  text: 'An unspecified system issue was detected. Please review the technical information for more details.',
  severity: 'Info',
  tone: 'info',
  icon: TriangleAlert,
  advice: {
    title: 'General troubleshooting',
    text: 'Review the associated logs and check the referenced components for anomalies. Consider updating the affected blueprint or service to resolve the issue.',
  },
} as const

/** The description of an issue's kind. A kind that is new to the studio goes by its own name. */
export const issueKind = (type: string): IssueKind => KINDS.get(type) ?? { title: type, ...OTHER }
