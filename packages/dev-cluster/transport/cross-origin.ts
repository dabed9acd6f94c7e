const HEADERS = {
  'Access-Control-Allow-Methods': 'GET, POST, PUT, PATCH, DELETE, OPTIONS',
  'Access-Control-Allow-Headers': 'x-authtoken, content-type, authorization, x-entity, accept',
  'Access-Control-Allow-Private-Network': 'true',
  Vary: 'Origin',
}
const LOCAL_ORIGIN = /^http:\/\/(?:localhost|127\.0\.0\.1|(?:[a-z0-9-]+\.)+localhost)(?::\d+)?$/i
/** The desktop's pages, as the host knows them and as its browser does. */
const DESKTOP_ORIGIN = /^(?:kelm-studio:\/\/app|http:\/\/[a-z0-9]+\.kelm-studio\.localhost)$/
// The names of this machine. Any other one is another site's, pointed here to get at its data.
const LOCAL_HOST = /^(?:localhost|127(?:\.\d{1,3}){3}|local\..+|.+\.(?:localhost|local|test))$/i

export interface CrossOrigin {
  /** The headers that every answer carries. */
  headers(origin: string | undefined): Record<string, string>
  /** Whether a socket, or a test control, may be used from there. */
  admits(origin: string | undefined, host: string): boolean
}

/** Desktop origins are treated as real clusters treat them: not known, so that the desktop host must close the gap. */
export function createCrossOrigin({ studioOrigin }: { studioOrigin: string }): CrossOrigin {
  const known = (origin: string) =>
    !DESKTOP_ORIGIN.test(origin) && (origin === studioOrigin || LOCAL_ORIGIN.test(origin))
  return {
    headers: (origin) =>
      origin && known(origin)
        ? { ...HEADERS, 'Access-Control-Allow-Origin': origin, 'Access-Control-Allow-Credentials': 'true' }
        : HEADERS,
    admits: (origin, host) => !origin || origin === `http://${host}` || known(origin),
  }
}

export const isLocalHost = (host: string): boolean => LOCAL_HOST.test(host)
