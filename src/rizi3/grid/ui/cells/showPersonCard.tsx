import { Avatar } from '../../../ui/controls/Avatar.tsx'
import { FloatingBox } from '../../../ui/overlays/FloatingBox.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { mountPanel } from '../popovers/mountPanel.ts'
import type { GridPerson } from './personField.ts'
import cardStyles from './showPersonCard.css?inline'

addStyles(cardStyles)

/** How long the pointer must rest, in ms. */
const DELAY = 600

/** Shows who a person is, with their whole name, as long as the pointer rests on them. Returns what ends that. */
export function showPersonCard({ name, avatarUrl, color }: GridPerson, rect: DOMRect): () => void {
  const anchor = { getBoundingClientRect: () => rect }
  let close = () => {}
  const timer = setTimeout(() => {
    close = mountPanel(() => (
      <FloatingBox anchor={anchor} placement="top-start" className="richkit-panel grid-person-card">
        <Avatar name={name} src={avatarUrl} color={color} size={40} decorative />
        {name}
      </FloatingBox>
    ))
  }, DELAY)
  return () => {
    clearTimeout(timer)
    close()
  }
}
