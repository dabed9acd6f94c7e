const listIn = ({ default: names }: { default: string[] }): readonly string[] => names

/** Names of style properties that a page may set. Loaded when they are first needed. */
export const getCSSProperties = (): Promise<readonly string[]> => import('./names/css-properties.json').then(listIn)

/** Names of icons, each without the "fa-" in front of it. */
export const getFontawesomeIcons = (): Promise<readonly string[]> => import('./names/icon-names.json').then(listIn)
