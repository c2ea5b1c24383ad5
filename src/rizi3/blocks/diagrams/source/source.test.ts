import { expect, test } from 'vitest'
import * as Y from 'yjs'
import { isLocalUserChange } from '../../../editing/yjs/isLocalUserChange.ts'
import { fitScale, zoomTo } from '../viewer/zoom.ts'
import { getMermaidThemeVars, resolveThemeTokenStyles } from './diagramThemes.ts'
import { highlightDiagramSource } from './highlightDiagramSource.ts'
import { writeCodeDiagramSidecar } from './sidecar.ts'

test('tokens of both languages', () => {
  const tokens = (text: string, language: string) =>
    [...highlightDiagramSource(text, language).matchAll(/tok-(\w+)">([^<]*)/g)].map(match => match.slice(1))
  expect(tokens('%% a --> b', 'mermaid')).toEqual([['comment', '%% a --&gt; b']])
  expect(tokens('flowchart LR\nA -->|x| B', 'mermaid').map(([token]) => token)).toEqual([
    'type',
    'keyword',
    'operator',
    'label',
  ])
  expect(tokens('中文', 'plantuml')).toEqual([['invalid', '中文']])
  expect(highlightDiagramSource('<img src=x>', 'mermaid')).not.toContain('<img')
})

test('colors of tokens', () => {
  const styles = resolveThemeTokenStyles({ inherit: true, rules: [{ token: 'type', fontStyle: 'bold' }] })
  expect(styles.get('type')).toMatchObject({ bold: true, color: expect.stringMatching(/^#/) })
  expect(getMermaidThemeVars('mermaid', true)['--tcb-tok-type']).toBe('700')
})

test('what lies under the pointer stays there', () => {
  const fit = fitScale({ width: 400, height: 100 }, { width: 800, height: 800 }, 600)
  expect(fit).toBe(1.5)
  const after = zoomTo({ scale: 1.5, offset: { x: 10, y: 0 } }, 3, fit, { x: 40, y: 20 })
  expect(after).toEqual({ scale: 3, offset: { x: -20, y: -20 } })
})

test('what somebody writes in a source is an edit, which the copy of the host has to get', () => {
  const yDoc = new Y.Doc()
  const edits: boolean[] = []
  yDoc.on('afterTransaction', transaction => edits.push(isLocalUserChange(transaction)))
  writeCodeDiagramSidecar(yDoc, 'A', { src: 'flowchart LR', languageType: 'mermaid', lastEditTime: 1 })
  expect(edits).toEqual([true])
})
