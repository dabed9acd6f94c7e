import type { Foundation } from '../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import { createSnapshots, type SnapshotsOptions } from './snapshots/snapshots'
import { createTextForm, type TextFormOptions } from './text-form/text-form'
import { createTimeline, type TimelineOptions } from './timeline/timeline'

type ViewsOptions = Foundation & SnapshotsOptions & TextFormOptions & TimelineOptions

/** Other views of the blueprint than the present canvas: its past, its snapshots, and the blueprint as text. */
export function createViews(options: ViewsOptions) {
  const lifetime = createLifetime()
  const textForm = createTextForm(options)
  const timeline = createTimeline(options)
  const snapshots = createSnapshots(options)
  for (const { dispose } of [textForm, timeline, snapshots]) lifetime.own(dispose)
  return { textForm, timeline, snapshots, dispose: lifetime.dispose }
}

export type Views = ReturnType<typeof createViews>
