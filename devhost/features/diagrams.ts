import { Workflow } from 'lucide-react'
import type { DiagramMessage } from '../../src/rizi3/blocks/diagrams/hostDiagrams.ts'
import { openHostPanel } from '../client/hostPanel.ts'
import { make } from '../client/make.ts'
import type { MemoAddress } from '../client/memoAddress.ts'
import { type Device, openNativeFrame } from '../client/nativeFrame.ts'
import { usualAnswers } from '../client/usualAnswers.ts'
import type { HostFeature, Send } from '../feature.ts'
import { newToken, type Person } from '../people.ts'

/** The app shows pictures itself, and sources in a page of their own. */
export const diagrams: HostFeature = {
  title: 'Diagrams',
  toolbar: [{ text: 'memo.diagram.label', icon: Workflow, command: 'editor.codeDiagram.create' }],
  buttons: () => [
    {
      label: 'Insert a PlantUML diagram',
      cmdId: 'editor.codeDiagram.create',
      params: { languageType: 'plantuml' },
    },
  ],
  answers: (person, memo, send) => ({
    'editor.codeDiagram.edit'(diagram) {
      openSource(person, memo, diagram, send)
      return undefined
    },
    'editor.codeDiagram.fullscreen'({ svg }) {
      showPicture('The app shows a diagram', `data:image/svg+xml,${encodeURIComponent(String(svg))}`)
      return undefined
    },
    'editor.codeDiagram.download'({ fileName, data }) {
      showPicture(`The app saves ${fileName}`, String(data))
      return undefined
    },
  }),
}

const showPicture = (title: string, src: string) => openHostPanel(title, [make('img', { src, alt: title })])

function openSource(
  person: Person,
  { memo, view, language }: MemoAddress,
  diagram: DiagramMessage,
  send: Send,
) {
  const place = make('div', { className: 'comment-sheet' })
  const close = () => {
    page.close()
    place.remove()
    return undefined
  }
  const done = () => page.send('editor.codeDiagram.done', { id: diagram.id })
  place.append(
    make('div', { className: 'host-panel-buttons' }, [
      make('button', { textContent: 'Cancel', onclick: close }),
      make('button', { textContent: 'Done', onclick: done }),
    ]),
  )
  document.body.append(place)
  let isThere = false
  const page = openNativeFrame(place, {
    page: 'index.html',
    device: view as Device,
    answers: {
      ...usualAnswers(person, language),
      // The page reports its height as soon as it listens.
      'editor.content.height': () => {
        if (!isThere) page.send('editor.codeDiagram.fill', { ...diagram })
        isThere = true
        return undefined
      },
      'editor.codeDiagram.result': result => {
        send('editor.codeDiagram.done', result)
        return close()
      },
    },
  })
  page.frame.addEventListener('load', () =>
    page.send('editor.config', {
      displayEditor: 'codeDiagram',
      docLocalId: memo,
      device: view,
      userId: person.userId,
      token: newToken(person),
      lang: language,
    }),
  )
}
