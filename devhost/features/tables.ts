import { Table } from 'lucide-react'
import type { HostFeature } from '../feature.ts'

export const tables: HostFeature = {
  title: 'Tables',
  toolbar: [
    {
      text: 'editor.table.label',
      icon: Table,
      command: 'editor.insert.table',
      isPossible: ({ inTable }) => !inTable,
    },
  ],
}
