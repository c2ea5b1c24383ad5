import type { HostService } from '../service.ts'
import { collaboration } from './collaboration/service.ts'
import { comments } from './comments/service.ts'
import { files } from './files/service.ts'
import { grid } from './grid/service.ts'
import { meetings } from './meetings/service.ts'
import { memos } from './memos/service.ts'
import { oldMemos } from './oldMemos/service.ts'

/** Every simulated server of the development host. A new one joins with one line. */
export const services: readonly HostService[] = [
  collaboration,
  comments,
  files,
  grid,
  meetings,
  memos,
  oldMemos,
]
