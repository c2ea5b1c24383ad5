import type { FrameProps } from '../../editing/features.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { isCrossOrgDocument } from '../../shell/config/modes.ts'
import { Platform } from '../../shell/platform.ts'
import { toolOnDemand } from '../../ui/onDemand.ts'
import { mentionMenu } from './mentionMenu.ts'
import { useHoveredMention } from './useHoveredMention.ts'

const MentionSuggestionDropdown = toolOnDemand(() => import('./MentionSuggestionDropdown.tsx'))
const MentionHoverCard = toolOnDemand(() => import('./MentionHoverCard.tsx'))

/** The list of people behind a typed "@", and the card of a mention under the pointer. */
export function MentionTools({ editor }: FrameProps) {
  const props = useHostProps()
  const writingIn = mentionMenu.useStore(state => state.editor)
  const mayGrant = props?.auth === 1 && !Platform.isApp() && !isCrossOrgDocument(props)
  const { mention, cardHandlers, close } = useHoveredMention(mayGrant ? editor : null, props?.userId)
  return (
    <>
      {writingIn && <MentionSuggestionDropdown editor={writingIn} />}
      {mention && <MentionHoverCard key={mention.id} mention={mention} onClose={close} {...cardHandlers} />}
    </>
  )
}
