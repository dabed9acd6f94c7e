const PREVIEW_ORIGIN = /^(?:kelm-studio:\/\/app|https?:\/\/(?:127\.0\.0\.1|localhost|\[::1\])(?::\d+)?)$/

/** May a page of this origin hand a framed canvas a token and the blocks to draw? Only one on this machine may. */
export const isPreviewOrigin = (origin: unknown): boolean => typeof origin === 'string' && PREVIEW_ORIGIN.test(origin)
