import { cards } from '../blocks/cards/feature.ts'
import { cardToolbar } from '../blocks/cardToolbar/feature.ts'
import { chatHtml } from '../blocks/chatHtml/feature.ts'
import { code } from '../blocks/code/feature.ts'
import { columns } from '../blocks/columns/feature.ts'
import { diagrams } from '../blocks/diagrams/feature.ts'
import { files } from '../blocks/files/feature.ts'
import { images } from '../blocks/image/feature.ts'
import { formulas } from '../blocks/math/feature.ts'
import { messageLinks } from '../blocks/messageLink/feature.ts'
import { mindMaps } from '../blocks/mindMap/feature.ts'
import { objectCards } from '../blocks/objects/feature.ts'
import { subpageIndex } from '../blocks/subpages/feature.ts'
import { uploads } from '../blocks/uploads/feature.ts'
import { anchorLinks } from '../collab/anchorLinks/feature.ts'
import { references } from '../collab/references/feature.ts'
import { comments } from '../comments/feature.ts'
import { diff } from '../diff/feature.ts'
import { registerFeatures } from '../editing/features.ts'
import { databasePages } from '../grid/page/feature.ts'
import { databases } from '../grid/ui/block/feature.ts'
import { recording } from '../recording/feature.ts'
import { tables } from '../tables/feature.ts'
import { blockHandle } from '../tools/blockHandle/feature.ts'
import { bubbleToolbar } from '../tools/bubbleToolbar/feature.ts'
import { caret } from '../tools/caret/feature.ts'
import { dates } from '../tools/dates/feature.ts'
import { links } from '../tools/links/feature.ts'
import { mentions } from '../tools/mentions/feature.ts'
import { paste } from '../tools/paste/feature.ts'
import { slash } from '../tools/slashMenu/feature.ts'

/**
 * Every feature of the memo editor, one line each. In each editor kit, the extensions stand in this order: of two
 * parse rules that match the same HTML the upper one wins, of two that bind the same key the lower one.
 */
registerFeatures([
  cards,
  images,
  uploads,
  files,
  chatHtml,
  objectCards,
  messageLinks,
  subpageIndex,
  cardToolbar,
  code,
  formulas,
  columns,
  mindMaps,
  diagrams,
  tables,
  databases,
  databasePages,
  recording,
  slash,
  bubbleToolbar,
  references,
  comments,
  diff,
  anchorLinks,
  links,
  dates,
  mentions,
  blockHandle,
  caret,
  paste,
])
