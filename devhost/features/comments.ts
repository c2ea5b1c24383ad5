import { make } from '../client/make.ts'
import type { MemoAddress } from '../client/memoAddress.ts'
import { type Answers, type Device, type NativeFrame, openNativeFrame } from '../client/nativeFrame.ts'
import { usualAnswers } from '../client/usualAnswers.ts'
import type { HostFeature, Send } from '../feature.ts'
import { newToken, type Person, people } from '../people.ts'
import { files } from './files.ts'

const isPhone = ({ view }: MemoAddress) => view !== 'web' && view !== 'shadow'

/** The thread that was commented last on a phone. */
let latestThread: unknown

/** On phones the app shows threads and the comment input in pages of their own, above the memo. */
export const comments: HostFeature = {
  title: 'Comments',
  buttons: (memo, send) => [
    { label: 'Comment on the selection', run: () => send('editor.comment.anchor.get', {}) },
    ...(isPhone(memo)
      ? [
          {
            label: 'Open the latest comment',
            run: () => send('editor.select.comment.list.get', { threadId: latestThread }),
          },
        ]
      : []),
  ],
  answers(person, memo, send): Answers {
    if (!isPhone(memo)) return {}
    const sheets = createSheets(person, memo, send)
    return {
      'editor.comment.anchor.get': place => {
        if (place.anchor) sheets.open('comment', { type: 'create', editorType: 'select', ...place })
        return undefined
      },
      'editor.comment.open.input': request => sheets.open('comment', request),
      'editor.comment.close.input': () => sheets.close('comment'),
      'editor.select.comment.list.open': list => sheets.open('selectComment', list),
      'editor.select.comment.list.change': list => sheets.update(list),
    }
  },
}

type Sheet = 'comment' | 'selectComment'

/** What each page is told once it is there, and how the memo hears that it closed. */
const EVENTS = {
  comment: ['editor.comment.open.input', 'editor.comment.close.input'],
  selectComment: ['editor.select.comment.list', 'editor.select.comment.list.close'],
} as const

function createSheets(person: Person, address: MemoAddress, send: Send) {
  const { memo, view, language } = address
  const sheets = new Map<Sheet, { element: HTMLElement; page: NativeFrame }>()

  function open(display: Sheet, content: Record<string, unknown>) {
    close(display)
    const [begin, end] = EVENTS[display]
    const leave = () => {
      close(display)
      send(end, {})
      return undefined
    }
    const element = make('div', { className: 'comment-sheet' })
    // A press must not take the caret out of the comment, as a native button doesn't.
    element.onmousedown = event => event.preventDefault()
    element.append(make('button', { textContent: 'Close', onclick: () => void leave() }))
    if (display === 'comment') {
      const { userId: id, name: label } = people[0]
      const mention = () => page.send('editor.insert.mention', { id, label })
      element.append(make('button', { textContent: `Mention ${label}`, onclick: mention }))
    }
    document.body.append(element)
    let isThere = false
    const page = openNativeFrame(element, {
      page: 'index.html',
      device: view as Device,
      answers: {
        ...usualAnswers(person, language),
        ...files.answers?.(person, address, (command, payload) =>
          page.send(command, payload as Record<string, unknown>),
        ),
        // The page reports its height as soon as it listens.
        'editor.content.height': () => {
          if (!isThere) page.send(begin, content)
          isThere = true
          return undefined
        },
        'editor.comment.editor.cancel': leave,
        'editor.comment.open.input': request => open('comment', request),
        'editor.comment.thread.change'(event) {
          latestThread = event.threadId
          send('editor.comment.thread.change', event)
          return undefined
        },
      },
    })
    page.frame.addEventListener('load', () =>
      page.send('editor.config', {
        displayEditor: display,
        docLocalId: memo,
        documentId: `server-${memo}`,
        device: view,
        userId: person.userId,
        userName: person.name,
        token: newToken(person),
        lang: language,
      }),
    )
    sheets.set(display, { element, page })
    return undefined
  }

  function close(display: Sheet) {
    const sheet = sheets.get(display)
    sheet?.page.close()
    sheet?.element.remove()
    sheets.delete(display)
    return undefined
  }

  return {
    open,
    close,
    update(list: Record<string, unknown>) {
      if (!(list.threads as unknown[]).length) return close('selectComment')
      sheets.get('selectComment')?.page.send('editor.select.comment.list', list)
      return undefined
    },
  }
}
