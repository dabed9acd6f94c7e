import { File, Plus } from '@lucide/vue'
import type { Pick } from '../choice/pick'

/** File types that are offered. Any other text can be added too. */
const TYPES: Readonly<Record<string, string>> = {
  application:
    'epub+zip gzip java-archive json ld+json msword octet-stream ogg pdf rtf vnd.amazon.ebook vnd.apple.installer+xml vnd.mozilla.xul+xml vnd.ms-excel vnd.ms-fontobject vnd.ms-powerpoint vnd.oasis.opendocument.presentation vnd.oasis.opendocument.spreadsheet vnd.oasis.opendocument.text vnd.openxmlformats-officedocument.presentationml.presentation vnd.openxmlformats-officedocument.spreadsheetml.sheet vnd.openxmlformats-officedocument.wordprocessingml.document vnd.rar vnd.visio x-7z-compressed x-abiword x-bzip x-bzip2 x-csh x-freearc x-httpd-php x-sh x-shockwave-flash x-tar xhtml+xml xml zip',
  audio: '3gpp 3gpp2 aac midi x-midi mpeg ogg opus wav webm',
  font: 'otf ttf woff woff2',
  image: 'bmp gif jpeg png svg+xml tiff vnd.microsoft.icon webp',
  text: 'calendar css csv html javascript plain xml',
  video: '3gpp 3gpp2 mp2t mpeg ogg webm x-msvideo',
}
const OFFERED = Object.entries(TYPES).flatMap(([group, names]) => names.split(' ').map((name) => `${group}/${name}`))

export function fileTypePicks(
  text: string,
  own: readonly string[],
  { add, remove }: { add(type: string): unknown; remove(type: string): unknown },
): Pick[] {
  const isNew = text !== '' && !OFFERED.includes(text) && !own.includes(text)
  const shown = [...new Set([...own, ...OFFERED])].filter((type) => type.includes(text))
  const first = text && !isNew ? shown.find((type) => !own.includes(type)) : undefined
  const offered: Pick = {
    key: 'new',
    kind: 'offer',
    icon: Plus,
    name: text,
    takesEnter: true,
    choose: () => add(text),
    text: 'Adding a new type with this unique name, just hit enter!',
  }
  return [
    ...(isNew ? [offered] : []),
    ...shown.map((type): Pick =>
      own.includes(type)
        ? {
            key: type,
            icon: File,
            name: type,
            isChosen: true,
            verb: 'remove',
            choose: () => remove(type),
            text: 'Tap to remove this type',
          }
        : {
            key: type,
            icon: File,
            name: type,
            takesEnter: type === first,
            choose: () => add(type),
            text: 'Tap to use this type',
          },
    ),
  ]
}
