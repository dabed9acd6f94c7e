/** Addresses that belong to the maker, not to a cluster: settings of the build. */
export const DOCUMENTATION_URL = 'https://docs.kelm.example/studio'
