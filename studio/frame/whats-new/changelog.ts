export interface ChangelogEntry {
  version: string
  sections: readonly { heading: 'New Features' | 'Bug Fixes'; items: readonly string[] }[]
}

/** The changes that matter to the operator, the newest release first. */
export const changelog: readonly ChangelogEntry[] = [
  {
    version: '3.3.0',
    sections: [
      {
        heading: 'New Features',
        items: [
          'Press Ctrl+Shift+K, or ⇧⌘K on a Mac, to switch clusters or open a blueprint by its title.',
          'A notification tells you when one of your open clusters stops answering, and when it is back.',
          'You can attach the recent debug log to your feedback, and read every line before it is sent.',
          'Updates download by themselves and wait until you restart or quit.',
          'Choose a theme and the thickness of the cluster bar under Settings; every window follows at once.',
        ],
      },
      {
        heading: 'Bug Fixes',
        items: [
          "Undo after removing a session brings the cluster's name and colour back too.",
          'Feedback that could not be sent keeps its text, so you can send it again.',
          'A link to a cluster you never signed in to asks before it opens.',
        ],
      },
    ],
  },
  {
    version: '3.2.0',
    sections: [
      {
        heading: 'New Features',
        items: [
          'Every cluster now has a window of its own, which opens where you left it.',
          'Your blueprints are kept on this computer, so you can read them while the cluster is away.',
          'See who else is in a blueprint, and follow their pointer across the canvas.',
          'Step back through your edits on the timeline and see each one on the canvas.',
          'Save a snapshot of a blueprint and preview it before you bring it back.',
          'Blocks that need attention are listed in one place, and the safe repairs take one click.',
          'Tidy up the selected blocks, or arrange the whole blueprint, with a preview first.',
          'Replay a recorded request through the blueprint that answered it.',
        ],
      },
      {
        heading: 'Bug Fixes',
        items: ['A lost connection no longer drops the edits you made while it was away.'],
      },
    ],
  },
  {
    version: '3.1.2',
    sections: [
      {
        heading: 'Bug Fixes',
        items: [
          'Wires stay attached to their pins while you drag several blocks at once.',
          'Lists keep their place when you come back from a detail page.',
          'The sign-in page says why a cluster could not be reached.',
        ],
      },
    ],
  },
  {
    version: '3.1.1',
    sections: [
      {
        heading: 'New Features',
        items: [
          'Copy a link to a blueprint with the selected block in view.',
          'Choose between compact, normal and comfortable rows in every list.',
        ],
      },
      { heading: 'Bug Fixes', items: ['Times in lists follow the time zone of this computer again.'] },
    ],
  },
  {
    version: '3.1.0',
    sections: [
      {
        heading: 'New Features',
        items: [
          'The minimap shows the whole blueprint and takes you to any part of it.',
          'Find a block in the open blueprint by its name, type or settings.',
          'The block picker suggests the blocks that usually come next.',
          'Put a frame around blocks that belong together and move them as one.',
          'Test a blueprint from any block with values of your own.',
          'See which blocks of a blueprint take the most time.',
          'Search lists by field, with suggestions while you type.',
          'Choose which columns a list shows, and in which order.',
          'Compare any two revisions of a record and restore the one you need.',
          'Follow the log of every node live, as it is written.',
          'See on a map which countries your traffic comes from.',
          'Look up what a storage, a cache key or a setting is used by before you change it.',
          'Edit the translations of a page side by side.',
          'Give each cluster a name and a colour, so that you always know where you are.',
        ],
      },
      {
        heading: 'Bug Fixes',
        items: [
          'Pasted blocks keep the wires between them.',
          'The canvas no longer jumps when a panel opens.',
          'Long names are cut off with the full text in a tooltip.',
          'Escape closes only the topmost dialog.',
          'Removing a tag that blueprints still use is refused with the reason.',
          'A list says when it could not be loaded, where it used to look empty.',
          'Uploading several assets at once shows the progress of each.',
          'Numbers with a decimal comma are read correctly.',
          'Signing out of one cluster leaves your other windows signed in.',
        ],
      },
    ],
  },
]

export const changelogEntry = (version: string): ChangelogEntry | null =>
  changelog.find((entry) => entry.version === version) ?? null
