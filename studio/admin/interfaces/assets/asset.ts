import { guidOf, numberOf, valueAt, type Row } from '#components/format/row'
import { textOf } from '#libs/values'
import {
  File as FileIcon,
  FileArchive,
  FileCode,
  FileImage,
  FileMusic,
  FilePenLine,
  FileSpreadsheet,
  FileText,
  FileType,
  FileVideoCamera,
} from '@lucide/vue'
import type { Component } from 'vue'

/** A file that the cluster stores and serves. */
export interface Asset {
  readonly guid: string
  readonly name: string
  /** The path where the file is stored. A public one is served at the same path below /static. */
  readonly path: string
  readonly directory: string
  /** The type, as "image/png"; empty when nobody knows it. */
  readonly type: string
  readonly size?: number
  readonly updated: number
  /** The name, and how often the file was stored. */
  readonly title: string
}

export function readAsset(row: Row): Asset {
  const name = textOf(row.name)
  const version = numberOf(row.version)
  return {
    guid: guidOf(row),
    name,
    path: textOf(row.path),
    directory: textOf(row.directory),
    type: textOf(row.type),
    size: typeof row.size === 'number' ? row.size : undefined,
    updated: numberOf(valueAt(row, '_meta.updated')),
    title: version > 1 ? `${name} v${version}` : name,
  }
}

export function assetAddress(host: string, { path }: Pick<Asset, 'path'>): string {
  if (!path) return '#'
  const origin = host === 'localhost' ? 'http://localhost:8000' : `https://${host}`
  const served = `/${path.replace(/^\/public(?=\/)/, '/static')}`.replace(/\/+/g, '/')
  return origin + served.split('/').map(encodeURIComponent).join('/')
}

/** Is the file for the cluster's own use? Nobody gets such a file by its address. */
export function isSystemAsset({ path, directory }: Pick<Asset, 'path' | 'directory'>): boolean {
  if (!path) return false
  return /\/(?:system|_protected)\//i.test(path) || /system|_protected/i.test(directory)
}

export interface FileKind {
  readonly icon: Component
  readonly tone: string
  /** The name of the kind, in place of the second half of the file's type. */
  readonly label?: string
}

const UNKNOWN: FileKind = { icon: FileIcon, tone: '' }
const CODE: FileKind = { icon: FileCode, tone: 'warn' }
const KINDS = new Map<string, FileKind>([
  ['image', { icon: FileImage, tone: 'ok' }],
  ['video', { icon: FileVideoCamera, tone: 'purple' }],
  ['audio', { icon: FileMusic, tone: 'info' }],
  ['text', { icon: FileText, tone: 'info' }],
])
/** The kinds of "application/..." types. The first that fits counts. */
const APPLICATIONS: readonly [RegExp, FileKind][] = [
  [/pdf/, { icon: FileType, tone: 'bad' }],
  [/excel|spreadsheet/, { icon: FileSpreadsheet, tone: 'ok', label: 'Spreadsheet' }],
  [/word|document/, { icon: FilePenLine, tone: 'info', label: 'Document' }],
  [/zip|compressed/, { icon: FileArchive, tone: 'warn' }],
  [/json/, CODE],
]

/** The kind of a file. `other` is the kind for unknown "application/..." types. */
export function fileKind(type: string, other = CODE): FileKind {
  const [major = '', subtype = ''] = type.split('/')
  if (major !== 'application') return KINDS.get(major) ?? UNKNOWN
  return APPLICATIONS.find(([words]) => words.test(subtype))?.[1] ?? other
}
/** The kind of a file that isn't stored yet. About many files the browser only knows that they hold bytes. */
export const newFileKind = (type: string): FileKind => fileKind(type, UNKNOWN)

/** The tone of a badge. It is the same for all "application/..." types, whose badges differ by their text. */
export const badgeTone = (type: string): string => (/^application\b/.test(type) ? 'warn' : fileKind(type).tone)

export function typeLabel(type: string): string {
  const [major = '', subtype = ''] = type.split('/')
  if (!type) return 'Unknown'
  if (major !== 'application' && !KINDS.has(major)) return type
  return fileKind(type).label ?? (subtype.toUpperCase() || major.charAt(0).toUpperCase() + major.slice(1))
}

/** A size in the largest unit of which there is at least one. */
function measured(bytes: number, units: readonly string[]): [number, string] {
  const unit = Math.min(Math.floor(Math.log2(bytes) / 10), units.length - 1)
  return [bytes / 1024 ** unit, units[unit]!]
}

export function assetSize(bytes: number | undefined): string {
  if (!bytes) return 'Unknown'
  const [size, unit] = measured(bytes, ['B', 'KB', 'MB', 'GB', 'TB'])
  return `${size.toFixed(1)} ${unit}`
}

export function newFileSize(bytes: number): string {
  const [size, unit] = measured(bytes || 1, ['Bytes', 'KB', 'MB', 'GB', 'TB'])
  return `${bytes && Number(size.toFixed(2))} ${unit}`
}
