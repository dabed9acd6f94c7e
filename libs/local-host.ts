// The numbers are not checked for their range: this is about the form of the name, not about reaching it.
const PRIVATE_ADDRESS = /^(?:(?:127|10)(?:\.\d{1,3}){3}|(?:192\.168|172\.(?:1[6-9]|2\d|3[01]))(?:\.\d{1,3}){2})$/

/** Local clusters are reached over plain http on port 8000, so a token travels in the clear to exactly these hosts. */
export function isLocalClusterHost(host: unknown): boolean {
  if (typeof host !== 'string') return false
  const name = host.toLowerCase()
  return (
    name === 'localhost' ||
    name.startsWith('local.') ||
    /\.(?:localhost|local|test)$/.test(name) ||
    PRIVATE_ADDRESS.test(name)
  )
}
