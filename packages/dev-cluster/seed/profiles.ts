/** The clusters behind one address; the name in the request chooses. */
export interface Profile {
  host: string
  name: string
  color: string
  /** Saves and runs compare blocks with the hashes that came with them. Older cores don't, nor do they say so. */
  checksDrafts: boolean
  /** What `GET info` says beside host, colour and the caller's address. */
  info: { core: { version: string }; production: boolean; flags: Record<string, boolean> }
}

export const PROFILES: readonly [Profile, ...Profile[]] = [
  {
    host: 'localhost',
    name: 'Halden & Moss',
    color: '#14b8a6',
    checksDrafts: true,
    info: {
      core: { version: 'v20.4.1' },
      production: false,
      flags: { has_remote_auth: true, has_uicomponents: true, has_homeassist: true, has_bp_deploy: false },
    },
  },
  {
    host: '127.0.0.1',
    name: 'Halden & Moss Live',
    color: '#dc2626',
    checksDrafts: false,
    info: {
      core: { version: 'v11.1.12' },
      production: true,
      flags: { has_remote_auth: true, has_uicomponents: true, has_homeassist: false, has_bp_deploy: true },
    },
  },
]
