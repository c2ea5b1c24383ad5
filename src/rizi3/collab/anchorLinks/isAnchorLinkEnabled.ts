import { isFeatureEnabled } from '../../shell/config/features.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { useEditorStore } from '../../shell/editorStore.ts'

/** Whether a link to a place in the open memo can be made. */
export function isAnchorLinkEnabled(): boolean {
  const { editor, docLocalId } = useEditorStore.getState()
  const props = getHostProps()
  return Boolean(editor && props && (props.docLocalId || docLocalId)) && isFeatureEnabled('ANCHOR_LINK')
}
