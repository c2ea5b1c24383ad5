import { make } from './make.ts'

/** A plain panel of the host over the page: a title, what it shows, and buttons that close it. */
export function openHostPanel(
  title: string,
  content: (Node | string)[],
  buttons: Readonly<Record<string, () => void>> = {},
  closed: () => void = () => {},
) {
  const dialog = make('dialog', { className: 'host-panel' }, [
    make('h2', { textContent: title }),
    ...content,
    make(
      'div',
      { className: 'host-panel-buttons' },
      Object.entries({ ...buttons, Close: closed }).map(([textContent, act]) =>
        make('button', {
          textContent,
          onclick() {
            dialog.remove()
            act()
          },
        }),
      ),
    ),
  ])
  dialog.oncancel = () => {
    dialog.remove()
    closed()
  }
  document.body.append(dialog)
  dialog.showModal()
}
