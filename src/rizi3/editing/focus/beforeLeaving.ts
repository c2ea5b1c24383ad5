import { createEmitter } from '../../../common/createEmitter.ts'

/**
 * The last moment in which a change still reaches the server and the host: the memo closes, or its page ends. Fields
 * beside the text, such as captions, then write into the memo what they hold, and recordings end.
 */
export const beforeLeaving = createEmitter<'memo closes' | 'page ends'>()
