/** Where the wire ends in a picker, in pixels from its top left corner. */
export const INSET = { x: 240, y: 150 }
