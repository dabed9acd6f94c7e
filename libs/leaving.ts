/** Why a page asks before it is left. In its `beforeunload` it gives the reason's name, and the host asks for it. */
export const LEAVING = {
  'live-run': {
    title: 'A production run has not answered yet',
    text: 'It goes on at the cluster if you leave, but you will not see here what came of it.',
  },
  refused: {
    title: 'Some changes on this canvas were not saved',
    text: 'Kelm refused some blocks. Their changes are kept on this device, and are back when you open this blueprint again.',
  },
  unsent: {
    title: 'Your last changes have not reached the cluster',
    text: 'This device could not keep them either. Leaving now loses them.',
  },
  saving: {
    title: 'Your save waits for the connection',
    text: 'Your changes are kept, but they stay unsaved if you leave now.',
  },
  unsaved: {
    title: 'Your last save has failed',
    text: 'Your changes are kept, but they stay unsaved if you leave now.',
  },
  resetting: {
    title: 'Your reset is not done yet',
    text: 'Kelm has not answered. If you leave now, your changes may stay as they are.',
  },
  switching: {
    title: 'This blueprint is still being switched',
    text: 'The blocks that start it follow as soon as the cluster answers. If you leave now, their change stays unsaved.',
  },
  undeployed: {
    title: 'The code is not deployed yet',
    text: 'It is saved, and you can deploy it later.',
  },
  kept: {
    title: 'Your changes on this page are not saved',
    text: 'They are kept on this device, and are back when you open this page again.',
  },
} as const

export type LeavingReason = keyof typeof LEAVING
