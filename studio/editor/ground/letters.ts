/** Fonts for text that is painted or measured on a canvas. Elements use `--sans` and `--mono`. */
export const SANS = '"IBM Plex Sans Latin", "IBM Plex Sans Variable", sans-serif'
export const MONO = '"IBM Plex Mono Latin", "IBM Plex Mono", monospace'
