/** Names of the icons for files, by their content. */
export type FileIcon = 'archive' | 'excel' | 'file' | 'image' | 'pdf' | 'powerpoint' | 'video' | 'word'

const KINDS: Readonly<Record<Exclude<FileIcon, 'file'>, readonly string[]>> = {
  archive: ['application/zip', 'application/x-rar-compressed', 'application/x-bzip'],
  video: ['audio/mpeg', 'audio/vorbis'],
  pdf: ['application/pdf'],
  image: ['image/png', 'image/ttf', 'image/webp', 'image/svg+xml', 'image/jpeg', 'image/gif', 'image/bitmap'],
  word: ['application/msword', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  excel: ['application/vnd.ms-excel', 'text/csv', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
  powerpoint: [
    'application/vnd.ms-powerpoint',
    'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  ],
}

/** The icon for a MIME type. */
export const getFileType = (type: string): FileIcon =>
  (Object.keys(KINDS) as (keyof typeof KINDS)[]).find((kind) => KINDS[kind].includes(type)) ?? 'file'
