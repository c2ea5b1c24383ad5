import type { HostProps } from './config/hostProps.ts'
import { type EditorStoreState, useEditorStore } from './editorStore.ts'

/** The host's rights that permit editing: 1 may also grant access to others. A missing right permits it too. */
const EDITING_RIGHTS: readonly (number | undefined)[] = [1, 2, undefined]

type Rights = Pick<HostProps, 'auth' | 'readonly' | 'forceReadonly'>

/** Whether the host's configuration lets this person edit the memo. */
export function hasEditRight(props: Rights | null): boolean {
  return EDITING_RIGHTS.includes(props?.auth) && !isForcedReadOnly(props)
}

function isForcedReadOnly(props: Rights | null): boolean {
  return props?.forceReadonly === true || props?.readonly === 'true'
}

/** The one rule whether the memo may be edited now. Everyone who makes the editor editable asks it. */
export function mayEditNow(state: EditorStoreState = useEditorStore.getState()): boolean {
  const serverSaysReadOnly = state.provider?.authorizedScope === 'readonly'
  return (
    hasEditRight(state.hostProps) && !serverSaysReadOnly && !state.compatBlocked && !state.permissionReadOnly
  )
}
