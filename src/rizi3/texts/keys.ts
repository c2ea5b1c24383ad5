import type actions from './en/actions.json'
import type comments from './en/comments.json'
import type compat from './en/compat.json'
import type controls from './en/controls.json'
import type database from './en/database.json'
import type editor from './en/editor.json'
import type meeting from './en/meeting.json'

type Texts = typeof actions &
  typeof comments &
  typeof compat &
  typeof controls &
  typeof database &
  typeof editor &
  typeof meeting

declare module '../shell/i18n.ts' {
  interface TextKeys extends Record<keyof Texts, true> {}
}
