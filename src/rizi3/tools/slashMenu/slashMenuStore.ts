import type { Editor } from '@tiptap/core'
import { create } from 'zustand'
import { filterSlashCommandItems, type SlashCommandItem } from './slashItems.ts'

interface SlashMenuState {
  /** The editor whose slash text opened the menu; null while it is closed. */
  editor: Editor | null
  fullList: readonly SlashCommandItem[]
  filteredList: readonly SlashCommandItem[]
  selectedIndex: number
}

const CLOSED: SlashMenuState = { editor: null, fullList: [], filteredList: [], selectedIndex: 0 }

/** The one slash menu of the page. */
export const useSlashMenuStore = create<SlashMenuState>()(() => CLOSED)

export function openSlashMenu(editor: Editor, items: readonly SlashCommandItem[]) {
  useSlashMenuStore.setState({ editor, fullList: items, filteredList: items, selectedIndex: 0 })
}

export function closeSlashMenu(editor: Editor) {
  if (useSlashMenuStore.getState().editor === editor) useSlashMenuStore.setState(CLOSED)
}

export function setSlashQuery(query: string) {
  useSlashMenuStore.setState(({ fullList }) => ({
    filteredList: filterSlashCommandItems(fullList, query),
    selectedIndex: 0,
  }))
}

/** Selects the next row, or with -1 the one before, around the ends. */
export function moveSlashSelection(by: 1 | -1) {
  useSlashMenuStore.setState(({ filteredList: { length }, selectedIndex }) => ({
    selectedIndex: length ? (selectedIndex + by + length) % length : 0,
  }))
}
