import { useEditorStore } from '../editorStore.ts'
import { Platform } from '../platform.ts'
import { getHostProps, useHostProps } from './hostConfiguration.ts'
import { stacksColumns } from './viewScene.ts'

/** Whether the host draws the menus of cards itself. It gets what a card offers, and sends commands back. */
export function usesNativeCardMenu(): boolean {
  return Platform.isApp()
}

/** Whether the memo is only a first draft in a small window. */
export function isQuickMode(): boolean {
  return getHostProps()?.editMode === 'quickCreate'
}

export function useIsQuickMode(): boolean {
  return useHostProps()?.editMode === 'quickCreate'
}

/** Whether the memo has a phone's layout: no tools beside the text, no columns side by side. */
export function isCompactLayout(): boolean {
  return stacksColumns(getHostProps())
}

/** Whether cards have buttons of their own: where there is neither a toolbar above them nor the host's menu. */
export function showsInlineCardActions(): boolean {
  return isCompactLayout() && !usesNativeCardMenu()
}

export function useMobileColumnStack(): boolean {
  return stacksColumns(useHostProps())
}

/** The server's id of the open memo; empty while it has none. */
export function getCurrentMemoId(): string {
  return useEditorStore.getState().documentId || getHostProps()?.documentId || ''
}

/** Whether the memo is used by another organisation than the one that it belongs to. */
export function isCrossOrgDocument(props = getHostProps()): boolean {
  return Boolean(props?.torgId && props.orgId && props.torgId !== props.orgId)
}
