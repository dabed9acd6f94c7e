/** The reason that a page gives in its `beforeunload` when a run is under way that can't be called back. */
export const LIVE_RUN = 'live-run'
