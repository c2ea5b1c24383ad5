import { chatHtml } from '../../src/rizi3/blocks/chatHtml/sample.ts'
import { columns } from '../../src/rizi3/blocks/columns/sample.ts'
import { diagrams } from '../../src/rizi3/blocks/diagrams/sample.ts'
import { files } from '../../src/rizi3/blocks/files/sample.ts'
import { images } from '../../src/rizi3/blocks/image/sample.ts'
import { formulas } from '../../src/rizi3/blocks/math/sample.ts'
import { messageLinks } from '../../src/rizi3/blocks/messageLink/sample.ts'
import { mindMaps } from '../../src/rizi3/blocks/mindMap/sample.ts'
import { objectCards } from '../../src/rizi3/blocks/objects/sample.ts'
import { subpageIndex } from '../../src/rizi3/blocks/subpages/sample.ts'
import { uploads } from '../../src/rizi3/blocks/uploads/sample.ts'
import type { Sample } from '../../src/rizi3/editing/content/sample.ts'
import { databases } from '../../src/rizi3/grid/ui/block/sample.ts'
import { basics } from '../../src/rizi3/kits/sample.ts'
import { recording } from '../../src/rizi3/recording/sample.ts'
import { tables } from '../../src/rizi3/tables/sample.ts'
import { dates } from '../../src/rizi3/tools/dates/sample.ts'
import { mentions } from '../../src/rizi3/tools/mentions/sample.ts'

/** What each feature shows in the sample memo and expects in the all-blocks test, one line each, in the memo's order. */
export const samples: readonly Sample[] = [
  basics,
  images,
  uploads,
  files,
  chatHtml,
  objectCards,
  messageLinks,
  subpageIndex,
  formulas,
  columns,
  mindMaps,
  diagrams,
  tables,
  databases,
  recording,
  dates,
  mentions,
]
