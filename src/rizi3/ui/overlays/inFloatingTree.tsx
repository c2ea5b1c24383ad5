import { FloatingTree, useFloatingParentNodeId } from '@floating-ui/react'
import type { ComponentType } from 'react'

/** For everything that floats: what opens from a menu, popover or dialog belongs to it and doesn't close it. */
export function inFloatingTree<Props extends object>(Component: ComponentType<Props>) {
  return function Floating(props: Props) {
    const isNested = useFloatingParentNodeId() !== null
    const content = <Component {...props} />
    return isNested ? content : <FloatingTree>{content}</FloatingTree>
  }
}
