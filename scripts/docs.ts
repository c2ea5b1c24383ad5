import { writeFileSync } from 'node:fs'
import { EVENTS_DOCUMENT, hostEventsDocument } from './hostEvents.ts'

writeFileSync(EVENTS_DOCUMENT, hostEventsDocument())
