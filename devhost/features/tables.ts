import { Table } from 'lucide-react'
import type { TableActionState } from '../../src/rizi3/tables/hostMenu/tableActionState.ts'
import { openHostPanel } from '../client/hostPanel.ts'
import type { HostFeature } from '../feature.ts'

/** What the app's menu sends with a command that needs a colour. */
const COLORS: Record<string, object> = {
  setBgColor: { bgColor: '#FDEFEF' },
  setTextColor: { color: '#245BDB' },
  setTextHighlight: { color: '#FCF6A6' },
}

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
  answers: (_person, { view }, send) => ({
    /** The menu that the native app draws for a row or column. */
    'editor.table.actions'(message) {
      // Like most apps, it writes null for what it leaves out.
      const { show, rowAnchor = null, colAnchor = null } = message as unknown as TableActionState
      // On the web, the page's own message comes back on the bus, too.
      if (!show || view === 'web' || view === 'shadow') return undefined
      const run = (command: string) =>
        send('editor.table.actions', { command, rowAnchor, colAnchor, ...COLORS[command] })
      const commands = Object.entries(show).flatMap(([command, isShown]) => (isShown ? [command] : []))
      openHostPanel(
        rowAnchor ? 'Row' : 'Column',
        [],
        Object.fromEntries(commands.map(command => [command, () => run(command)])),
        () => run('close'),
      )
      return undefined
    },
  }),
}
