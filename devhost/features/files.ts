import { Paperclip } from 'lucide-react'
import type { HostUploadNotice } from '../../src/rizi3/blocks/uploads/hostUploads.ts'
import type { PanelButton } from '../client/commandPanel.ts'
import { openHostPanel } from '../client/hostPanel.ts'
import { make } from '../client/make.ts'
import type { HostFeature, Send } from '../feature.ts'

/** How the host's file store behaves. */
const store = { isSlow: false, fails: false }

const toggle = (label: string, condition: keyof typeof store): PanelButton => ({
  label,
  isOn: () => store[condition],
  run() {
    store[condition] = !store[condition]
  },
})

interface FileRequest {
  nodeId?: string
  fileId: string
  files?: readonly File[]
  source?: string
  url?: string
  fileName?: string
  accept?: string
  limit?: number
  maxSize?: number
}

const wait = (ms: number) => new Promise(passed => setTimeout(passed, ms))

/** What a notice doesn't say, as most apps write it. */
const NOTHING = { status: null, progress: null, url: null, thumbnailUrl: null, error: null }

/** Stores a file and tells the page how far it is, as the app's upload queue does. */
async function upload(send: Send, nodeId: string | undefined, fileId: string, file: File, shown?: string) {
  const common = { nodeId, fileId, fileName: file.name, fileSize: file.size, type: file.type }
  const tell = (event: string, notice: Partial<HostUploadNotice>) =>
    send(event, { ...NOTHING, ...common, ...notice })
  tell('HostFileUploadStart', {})
  for (const progress of [20, 45, 70, 90]) {
    await wait(store.isSlow ? 1200 : 120)
    tell('HostFileUploadProgress', { progress })
  }
  const url = `${location.origin}/files/stored/${crypto.randomUUID()}/${encodeURIComponent(file.name)}`
  const isStored = !store.fails && (await fetch(url, { method: 'POST', body: file })).ok
  if (!isStored) return tell('HostFileUploadResult', { status: 'error', error: 'The file store refused it' })
  const thumbnailUrl = file.type.startsWith('video/') ? '/files/picture/640x360/Film.svg' : undefined
  tell('HostFileUploadResult', { status: 'success', url: shown ?? url, thumbnailUrl })
}

async function fetchFile(address: string, name: string): Promise<File> {
  const answer = await fetch(address)
  if (!answer.ok) throw new Error(`${address} answers ${answer.status}`)
  const blob = await answer.blob()
  return new File([blob], name, { type: blob.type })
}

const example = {
  picture: () => fetchFile('/files/picture/900x500/Harbour.svg', 'Harbour.svg'),
  document: () => fetchFile('/files/pdf/letter.pdf', 'Letter.pdf'),
  film: async () => new File(['film'], 'Tour.mp4', { type: 'video/mp4' }),
}

/** The host's own choice of files. */
function chooseFiles(send: Send, { nodeId, fileId, accept = '', limit = 1 }: FileRequest) {
  const field = make('input', {
    type: 'file',
    accept,
    multiple: limit !== 1,
    ariaLabel: 'Files of this device',
  })
  const send1 = (file: File) => void upload(send, nodeId, crypto.randomUUID(), file)
  field.onchange = () => {
    field.closest('dialog')?.remove()
    for (const file of field.files ?? []) send1(file)
  }
  const choices = Object.entries(example).map(([name, make]) => [`A ${name}`, () => void make().then(send1)])
  openHostPanel('Choose files', [field], Object.fromEntries(choices), () =>
    send('HostFileUploadResult', { nodeId, fileId, status: 'cancelled' }),
  )
}

export const files: HostFeature = {
  title: 'Files',
  toolbar: [
    { text: 'memo.upload.choose', icon: Paperclip, command: 'HostRequestUpload', payload: { limit: 6 } },
  ],
  buttons: (_memo, send) => [
    toggle('Slow uploads', 'isSlow'),
    toggle('Failing uploads', 'fails'),
    {
      label: 'Insert stored files',
      cmdId: 'editor.insert.file',
      params: {
        files: [
          { url: `${location.origin}/files/picture/900x500/Harbour.svg`, type: 'image', fileName: null },
          { url: `${location.origin}/files/pdf/letter.pdf`, fileName: 'Letter.pdf', fileSize: 1200 },
        ],
      },
    },
    {
      label: 'Insert a picture of another site',
      run: () =>
        send('editor.insert.file', {
          files: [
            {
              url: `http://localhost:${location.port}/files/picture/600x300/Elsewhere.svg`,
              fileName: 'Elsewhere.svg',
            },
          ],
        }),
    },
  ],
  answers: (_person, { view }, send) => ({
    // On the web, the container's bus brings it back by itself.
    HostRequestUpload(request) {
      if (view !== 'web' && view !== 'shadow') send('HostRequestUpload', request)
      return undefined
    },
    EditorRequestFileSelect(request) {
      chooseFiles(send, request as unknown as FileRequest)
      return undefined
    },
    EditorRequestFileDrop(request) {
      const { nodeId, fileId, files = [], source, url, fileName } = request as unknown as FileRequest
      if (source === 'url')
        fetchFile(url!, fileName!).then(
          file => upload(send, nodeId, fileId, file),
          error =>
            send('HostFileUploadResult', { nodeId, fileId, fileName, status: 'error', error: String(error) }),
        )
      else
        for (const [at, file] of files.entries())
          void upload(send, nodeId, at ? `${fileId}-${at}` : fileId, file)
      return undefined
    },
    // The app has files on its clipboard that the page can't read.
    'editor.paste.file'() {
      const file = { url: `${location.origin}/files/picture/900x500/Harbour.svg`, fileName: 'Harbour.svg' }
      send('editor.insert.file', { files: [file] })
      return undefined
    },
    'editor.media.preview'(preview) {
      const { mediaList, index, action, fileName, url } = preview as unknown as {
        mediaList?: { url: string; fileName: string }[]
        index: number
        action?: string
        fileName: string
        url: string
      }
      const media = mediaList?.[index] ?? { url, fileName }
      const isPicture = (preview as { type?: number }).type === 2
      openHostPanel(`${action === 'download' ? 'Save' : 'Look at'} ${media.fileName}`, [
        isPicture
          ? make('img', { src: media.url, alt: media.fileName })
          : make('code', { textContent: media.url }),
        ...(mediaList ? [make('p', { textContent: `${index + 1} of ${mediaList.length}` })] : []),
      ])
      return undefined
    },
  }),
}
