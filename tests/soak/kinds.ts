/** These kinds of deeds, so many times each. */
export const times = (count: number, kinds: string): string[] => Array<string[]>(count).fill(kinds.split(' ')).flat()
