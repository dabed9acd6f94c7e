/** An address that no other run uses at the same time: local clusters are all reached on port 8000. */
export const ownAddress = () => `127.${1 + (process.pid >> 16)}.${(process.pid >> 8) & 255}.${process.pid & 255}`
