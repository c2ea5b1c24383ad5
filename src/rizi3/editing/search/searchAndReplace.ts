import { type CommandProps, Extension, type Range } from '@tiptap/core'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { DecorationSet, type EditorView } from '@tiptap/pm/view'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { revealFoldedPos, revealIn } from '../headings/revealFoldedPos.ts'
import { scrollToPlace } from '../view/scrollToPlace.ts'
import { asOneUndoStep } from '../yjs/asOneUndoStep.ts'
import { comesFromSharedDocument } from '../yjs/repairDocument.ts'
import { findKept, followResult, indexFrom, type KeptResult, keepResult } from './keptResult.ts'
import { type MarkResults, marksFor } from './markResults.ts'
import { replaceSharedText } from './replaceSharedText.ts'
import styles from './searchAndReplace.css?inline'
import { type FindMatches, type SearchResult, searchFor } from './searchMatches.ts'

addStyles(styles, 'document')

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    searchAndReplace: {
      /** Searches the memo and leads to the first place. The same term again leads to the next one. */
      setSearchTerm: (term: string) => ReturnType
      searchNext: () => ReturnType
      searchPrevious: () => ReturnType
      resetIndex: () => ReturnType
      exitSearch: () => ReturnType
      replaceCurrent: (text: string) => ReturnType
      replaceAll: (text: string) => ReturnType
    }
  }
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** How many places the search found, and at which of them the person is, counted from 0. */
    'editor.search.change': { keyword: string; count: number; index: number }
  }
}

interface SearchState {
  /** Empty while nothing is searched. */
  searchTerm: string
  find: FindMatches
  mark: MarkResults
  results: readonly SearchResult[]
  resultIndex: number
  /** Counts how often the person was led to a result. */
  visits: number
  /** So many results before and behind the current one are marked yet. */
  reach: number
  decos: DecorationSet
}

/** To mark tens of thousands of places takes seconds. The nearest come at once, and more of them from moment to moment. */
const REACH = 500
const PAUSE = 30

/** What a command changes. Each one leads to a result. */
type SearchAction = Partial<Pick<SearchState, 'searchTerm' | 'resultIndex'>>

const searchKey = new PluginKey<SearchState>('searchAndReplace')
const MARK_MORE = 'searchAndReplace.markMore'

/** Finds text in the memo, marks it, leads from one place to the next and replaces it. */
export const SearchAndReplace = Extension.create({
  name: 'searchAndReplace',

  addCommands: () => ({
    setSearchTerm:
      term =>
      ({ state, tr, commands }) => {
        if (term && term === searchKey.getState(state)?.searchTerm) return commands.searchNext()
        return act(tr, { searchTerm: term })
      },
    exitSearch:
      () =>
      ({ tr }) =>
        act(tr, { searchTerm: '' }),
    searchNext: () => step(1),
    searchPrevious: () => step(-1),
    resetIndex:
      () =>
      ({ tr }) =>
        act(tr, { resultIndex: 0 }),
    replaceCurrent: text => props => {
      const { results, resultIndex } = searchKey.getState(props.state)!
      return replace(props, results.slice(resultIndex, resultIndex + 1), text, ({ from }) => {
        revealFoldedPos(props.editor, from)
        // The new text may hold the term itself.
        return indexFrom(from + text.length, searchKey.getState(props.view.state)!.results)
      })
    },
    replaceAll: text => props => replace(props, searchKey.getState(props.state)!.results, text, () => 0),
  }),

  addProseMirrorPlugins: () => [createSearchPlugin()],
})

function act(transaction: Transaction, action: SearchAction): true {
  transaction.setMeta(searchKey, action)
  return true
}

function step(direction: 1 | -1) {
  return ({ state, tr }: CommandProps): boolean => {
    const { results, resultIndex } = searchKey.getState(state)!
    const { length } = results
    return !length || act(tr, { resultIndex: (resultIndex + direction + length) % length })
  }
}

/**
 * Puts the text in place of the results, as one step of the history, and leads to the result that `goOn` names. A mention
 * is never replaced.
 */
function replace(
  { editor, view, tr, dispatch }: CommandProps,
  all: readonly SearchResult[],
  text: string,
  goOn: (replaced: SearchResult) => number,
): boolean {
  const results = all.filter(result => !result.isAtom)
  if (!editor.isEditable || !results.length) return false
  if (!dispatch) return true
  tr.setMeta('preventDispatch', true)
  asOneUndoStep(editor, () => replaceSharedText(view.state, results, text))
  const resultIndex = goOn(results[0])
  const visit = view.state.tr
  act(visit, { resultIndex })
  view.dispatch(visit)
  return true
}

function createSearchPlugin(): Plugin<SearchState> {
  /** The current result, as `keepResult` remembers it: somebody else's edit replaces the blocks around it. */
  let kept: KeptResult | null = null

  function indexAfter(transaction: Transaction, state: EditorState, results: readonly SearchResult[]) {
    if (comesFromSharedDocument(transaction))
      return kept ? findKept(kept, state, transaction.doc, results) : 0
    const search = searchKey.getState(state)!
    const current = search.results[search.resultIndex]
    return current ? followResult(current, transaction, results) : 0
  }

  return new Plugin<SearchState>({
    key: searchKey,
    state: {
      init: () => ({
        searchTerm: '',
        find: () => [],
        mark: () => DecorationSet.empty,
        results: [],
        resultIndex: 0,
        visits: 0,
        reach: REACH,
        decos: DecorationSet.empty,
      }),
      apply(transaction, search, before) {
        const action: SearchAction | undefined = transaction.getMeta(searchKey)
        const { doc, docChanged } = transaction
        const marksMore = transaction.getMeta(MARK_MORE) === true
        if (!action && !marksMore && !(docChanged && search.searchTerm)) return search
        const next = { ...search, ...action }
        if (marksMore) next.reach += REACH
        if (action) next.visits++
        if (action?.searchTerm !== undefined) {
          next.find = searchFor(action.searchTerm)
          next.mark = marksFor(next.find)
          next.resultIndex = 0
          next.reach = REACH
        }
        next.results = next.find(doc)
        if (docChanged && action?.resultIndex === undefined)
          next.resultIndex = indexAfter(transaction, before, next.results)
        next.decos = next.mark(next.results[next.resultIndex], markedRange(next))
        return next
      },
    },
    appendTransaction(_transactions, before, state) {
      const result = visited(before, state)
      const transaction = state.tr
      return result && revealIn(transaction, state, result.from) ? transaction : null
    },
    props: {
      decorations: state => searchKey.getState(state)?.decos,
    },
    view(view) {
      let timer: ReturnType<typeof setTimeout> | undefined

      function markMore() {
        timer = undefined
        if (view.composing) markMoreLater()
        else view.dispatch(view.state.tr.setMeta(MARK_MORE, true))
      }

      function markMoreLater() {
        const { reach, results } = searchKey.getState(view.state)!
        if (reach < results.length) timer ??= setTimeout(markMore, PAUSE)
      }

      return {
        update(_view, before) {
          const search = searchKey.getState(view.state)!
          if (search === searchKey.getState(before)) return
          const current = search.results[search.resultIndex]
          kept = current ? keepResult(view.state, current) : null
          if (visited(before, view.state)) scrollToResult(view, current)
          publishSearchState(search, searchKey.getState(before)!)
          markMoreLater()
        },
        destroy: () => clearTimeout(timer),
      }
    },
  })
}

function markedRange({ results, resultIndex, reach }: SearchState): Range {
  const first = results[Math.max(0, resultIndex - reach)]
  const last = results[Math.min(results.length - 1, resultIndex + reach)]
  return { from: first?.from ?? 0, to: last?.to ?? 0 }
}

/** The result that the person was led to between two states. */
function visited(before: EditorState, state: EditorState): SearchResult | undefined {
  const { results, resultIndex, visits } = searchKey.getState(state)!
  return visits === searchKey.getState(before)!.visits ? undefined : results[resultIndex]
}

function scrollToResult(view: EditorView, { from }: SearchResult) {
  scrollToPlace(view, from, view.dom.querySelector('.richkit-search-current'), 'center')
}

function publishSearchState(
  { searchTerm: keyword, results, resultIndex: index }: SearchState,
  before: SearchState,
) {
  const count = results.length
  if (keyword === before.searchTerm && count === before.results.length && index === before.resultIndex) return
  hostBus.emit('editor.search.change', { keyword, count, index })
}
