import type { HostFeature } from '../feature.ts'
import { anchorLinks } from './anchorLinks.ts'
import { cards } from './cards.ts'
import { comments } from './comments.ts'
import { databases } from './databases.ts'
import { desktopApp } from './desktopApp.ts'
import { diagrams } from './diagrams.ts'
import { exports } from './exports.ts'
import { files } from './files.ts'
import { formulas } from './formulas.ts'
import { meetings } from './meetings.ts'
import { mentionsAndDates } from './mentionsAndDates.ts'
import { tables } from './tables.ts'
import { versions } from './versions.ts'

/** Each feature's part of the room "Memo", one line each, in the order of the panel. */
export const features: readonly HostFeature[] = [
  formulas,
  diagrams,
  cards,
  comments,
  versions,
  anchorLinks,
  files,
  tables,
  databases,
  meetings,
  mentionsAndDates,
  exports,
  desktopApp,
]
