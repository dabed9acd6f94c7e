import { isObject } from '#libs/values'
import { posix } from 'node:path'
import { insideWindowsRoot, windowsPlaceForm } from '../../../agents/process/path-forms'

// Claude Code holds its file tools to the folder that it runs in. This notices when it ever doesn't.

/** The argument with which a tool is told a place on the disk. */
const PLACE_OF = new Map([
  ['Read', 'file_path'],
  ['Edit', 'file_path'],
  ['Write', 'file_path'],
  ['Glob', 'path'],
  ['Grep', 'path'],
])
/** A line of an answer that names a place from a root, from the home folder or from the folder above. */
const LEADS_AWAY = /^(?:~?[\\/]|[a-z]:|\.\.(?:[\\/]|$))/i
/** Which the program may fill in. */
const WINDOWS_VARIABLE = /%[^%]+%/

/**
 * Whether a call has reached out of the conversation's folder, by what it was asked and what it answered. `roots`: the
 * folder's names.
 */
export function createWatch(
  roots: readonly string[],
  platform: NodeJS.Platform,
): (tool: string, input: unknown, answer: string) => boolean {
  const isInside = (place: string): boolean =>
    roots.some((root) => {
      if (platform === 'win32') return insideWindowsRoot(root, windowsPlaceForm(place, root))
      const target = posix.resolve(root, place)
      return target === root || target.startsWith(`${root}/`)
    })
  const isOutside = (place: string): boolean =>
    place.startsWith('~') || (platform === 'win32' && WINDOWS_VARIABLE.test(place)) || !isInside(place)

  return (tool, input, answer) => {
    const place = isObject(input) ? input[PLACE_OF.get(tool) ?? ''] : undefined
    if (typeof place === 'string' && place !== '' && isOutside(place)) return true
    // A pattern can name places outside and still find only files of the folder: the files tell.
    return tool === 'Glob' && answer.split('\n').some((file) => LEADS_AWAY.test(file) && isOutside(file))
  }
}
