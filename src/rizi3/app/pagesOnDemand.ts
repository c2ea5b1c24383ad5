import { lazy } from 'react'

// Pages that few people open; their code comes when they do.

export const DisplayEditor = lazy(async () => ({
  default: (await import('./DisplayEditor.tsx')).DisplayEditor,
}))

export const PurePreview = lazy(async () => ({ default: (await import('./PurePreview.tsx')).PurePreview }))
