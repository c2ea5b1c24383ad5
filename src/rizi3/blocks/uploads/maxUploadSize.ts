/** The most that a file may have, in bytes, unless its request says otherwise. */
export const MAX_UPLOAD_SIZE = 2 ** 30
