import { FloatingTree, useFloatingParentNodeId } from '@floating-ui/react'
import type { ReactNode } from 'react'

/** Around everything that floats: what opens from a menu, popover or dialog belongs to it and doesn't close it. */
export function FloatingRoot({ children }: { children: ReactNode }) {
  const isNested = useFloatingParentNodeId() !== null
  return isNested ? children : <FloatingTree>{children}</FloatingTree>
}
