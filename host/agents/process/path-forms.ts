import { posix, win32 } from 'node:path'
import type { PlatformPath } from 'node:path'

// Windows knows one folder by many names: `C:\Users\op`, `c:/users/OP/`, `\\?\C:\Users\op`, and MSYS programs say
// `/c/Users/op`. A guard that compares paths asks for their one form first. What isn't plainly on a drive or a share
// has none, and so lies in no folder.

export const pathsFor = (platform: NodeJS.Platform = process.platform): PlatformPath =>
  platform === 'win32' ? win32 : posix

const ON_DRIVE = /^[a-z]:\\/i
const ON_SHARE = /^\\\\[^\\.?][^\\]*\\[^\\]/

/** The one form of a path, as `C:\Users\op` or `\\server\share\x`. Names keep their case, and links aren't resolved. */
export function windowsForm(value: unknown): string | null {
  if (typeof value !== 'string' || value.includes('\0')) return null
  let path = value
  if (path.startsWith('\\\\?\\')) {
    path = path.slice(4)
    if (/^UNC\\/i.test(path)) path = `\\\\${path.slice(4)}`
    else if (!ON_DRIVE.test(path)) return null
  }
  path = path.replace(/^\/([a-z])(?:\/|$)/i, '$1:\\').replaceAll('/', '\\')
  if (!ON_DRIVE.test(path) && !ON_SHARE.test(path)) return null
  const form = win32.normalize(path).replace(/^[a-z]:/, (drive) => drive.toUpperCase())
  return form.endsWith('\\') && form.length > win32.parse(form).root.length ? form.slice(0, -1) : form
}

/** Names of devices, whatever extension follows. */
const WINDOWS_DEVICE = /^(?:CON|PRN|AUX|NUL|CONIN\$|CONOUT\$|(?:COM|LPT)[0-9¹²³]) *(?:\.|$)/i
/** Whether a name means a file or folder only. A colon names a stream, and Windows may trim `.. ` to `..`. */
const isPlainName = (name: string): boolean => !/:|[. ]$/.test(name) && !WINDOWS_DEVICE.test(name)

/**
 * The form of a path that names a file or folder, and nothing else that Windows would open by it. `base`: where a
 * relative path starts.
 */
export function windowsPlaceForm(value: unknown, base?: string): string | null {
  if (typeof value !== 'string') return null
  // "C:name" starts wherever that drive was last, so it is never taken.
  const from = /^(?:[a-z]:|[\\/]{2})/i.test(value) ? null : windowsForm(base)
  const form = windowsForm(value) ?? (from && windowsForm(win32.resolve(from, value)))
  // Names are judged as written: resolving ".." would hide that of a stream.
  const names = value
    .replace(/^[\\/]{2}\?[\\/](?:UNC[\\/])?/i, '')
    .replace(/^(?:[a-z]:|\/[a-z](?=\/|$))/i, '')
    .split(/[\\/]+/)
    .filter((name) => !['', '.', '..'].includes(name))
  return names.every(isPlainName) ? form : null
}

/** Lower case for ASCII letters alone. Folding more than Windows does could take two folders for one. */
const folded = (form: string): string => form.replace(/[A-Z]/g, (letter) => letter.toLowerCase())

export function sameWindowsPath(a: unknown, b: unknown): boolean {
  const [one, other] = [windowsForm(a), windowsForm(b)]
  return one !== null && other !== null && folded(one) === folded(other)
}

export function insideWindowsRoot(root: unknown, target: unknown): boolean {
  const [outer, inner] = [windowsForm(root), windowsForm(target)]
  if (outer === null || inner === null) return false
  const folder = folded(outer)
  return folded(inner) === folder || folded(inner).startsWith(folder.endsWith('\\') ? folder : `${folder}\\`)
}
