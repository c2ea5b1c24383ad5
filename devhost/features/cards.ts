import type { CardToolbarDescriptor } from '../../src/rizi3/blocks/cards/cardCapabilities.ts'
import { openHostPanel } from '../client/hostPanel.ts'
import { make } from '../client/make.ts'
import type { HostFeature } from '../feature.ts'

/** The menu that the native app draws for a card, and what it shows of the object behind one. */
export const cards: HostFeature = {
  title: 'Cards',
  answers: (_person, { view }, send) => ({
    'editor.card.actions'(message) {
      const { cardId, cardType, show } = message as unknown as CardToolbarDescriptor
      // On the web, the page's own message comes back on the bus, too.
      if (!show || view === 'web' || view === 'shadow') return undefined
      const run = (command: string) => send('editor.card.actions', { cardId, cardType, command })
      const commands = Object.keys(show).filter(command => show[command])
      openHostPanel(
        cardType,
        [],
        Object.fromEntries(commands.map(command => [command, () => run(command)])),
        () => run('close'),
      )
      return undefined
    },
    'editor.card.preview'(object) {
      openHostPanel('The app opens', [make('pre', { textContent: JSON.stringify(object, null, 2) })])
      return undefined
    },
    'editor.memoLink.open'({ memoId, anchor }) {
      openHostPanel('The app opens a memo', [anchor ? `${memoId} at ${anchor}` : String(memoId)])
      return undefined
    },
    'editor.memoLink.select'() {
      const insert = (memoId: string, title: string) => () =>
        send('editor.insert.memoLink', { memoId, title, summary: 'Chosen in the app' })
      openHostPanel('Which memo?', [], {
        'Budget and contracts': insert('lease', 'Budget and contracts'),
        'The first day': insert('first-day', 'The first day'),
      })
      return undefined
    },
    'editor.subpageIndex.settings'(request) {
      const choose = (maxDepth: number | null) => () =>
        send('editor.subpageIndex.setLevels', { ...request, maxDepth })
      openHostPanel('How many levels?', [], { 1: choose(1), 2: choose(2), 3: choose(3), All: choose(null) })
      return undefined
    },
    'editor.file.preview'(file) {
      openHostPanel('The app opens a file', [make('pre', { textContent: JSON.stringify(file, null, 2) })])
      return undefined
    },
  }),
}
