/** Clusters also give tokens without the mark of who they are for; that is a user then. */
export const fullToken = (token: string): string => (/[-Z]/.test(token) ? token : `1-${token}`)
