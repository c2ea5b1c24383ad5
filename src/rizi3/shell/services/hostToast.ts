import { hostBus } from '../bus/hostBus.ts'

export const ToastType = { SUCCESS: 'success', ERROR: 'error', INFO: 'info' } as const
export type ToastType = (typeof ToastType)[keyof typeof ToastType]

declare module '../bus/hostEvents.ts' {
  interface ToHost {
    'editor.show.toast': { title: string; type: ToastType }
  }
}

/** Asks the host to show a short message, already translated. */
export function showHostToast(title: string, type: ToastType = ToastType.INFO): void {
  if (title) hostBus.emit('editor.show.toast', { title, type })
}
