import type { PanelButton } from '../commandPanel.ts'

const command = (label: string, cmdId: number, params?: Record<string, unknown>): PanelButton => ({
  label,
  cmdId,
  params,
})

const PICTURE = {
  fileType: 2,
  fileId: 'hill',
  fileName: 'hill.svg',
  url: '/files/picture/480x300/hill.svg',
  width: 480,
  height: 300,
}

/** Every command that the native app sends to the page of old memos. */
export const nativeCommands: Record<string, PanelButton[]> = {
  Page: [
    command('Edit', 3001, { model: 'edit' }),
    command('Read', 3001, { model: 'read' }),
    command('Placeholder', 3002, { placeholder: 'ここに書いてください' }),
    command('Focus', 3003),
    command('Blur', 3004),
    command('Minimum height', 3005, { minHeight: 600 }),
    command('Report', 3011),
    command('Height', 3012),
    command('Caret top', 3014),
    command('Search', 3013, { type: 'search', keyword: 'the' }),
    command('End search', 3013, {}),
    command('Export', 3074),
    command('Export for PDF', 3074, { type: 'pdf' }),
    command('Stop audio', 3072),
    command('To-do changed', 3075, { listItemIndex: 0 }),
  ],
  Format: [
    command('H1', 3020),
    command('H2', 3021),
    command('H3', 3022),
    command('Body', 3023),
    command('Bold', 3030),
    command('Italic', 3031),
    command('Underline', 3032),
    command('Strike', 3033),
    command('Red text', 3018, { textColor: '#e0483e' }),
    command('Yellow ground', 3019, { textBgColor: '#ffe27a' }),
    command('Left', 3040),
    command('Centre', 3041),
    command('Right', 3042),
    command('Indent', 3043),
    command('Outdent', 3044),
    command('Bullets', 3050),
    command('Numbers', 3051),
    command('To-dos', 3052),
    command('Quote', 3055),
    command('Undo', 3045),
    command('Redo', 3046),
    command('Select all', 3047),
  ],
  Insert: [
    command('Table', 3053),
    command('Divider', 3054),
    command('Picture', 3060, { files: [PICTURE] }),
    command('Video, audio and file', 3060, {
      files: [
        { ...PICTURE, fileType: 3, fileId: 'film', url: '/film.mp4', thumbnailUrl: PICTURE.url },
        { fileType: 4, fileId: 'call', fileName: 'Call', url: '/call.mp3' },
        { fileType: 5, fileId: 'plan', fileName: 'Plan.xlsx', url: '/plan.xlsx', size: 20480, type: 'xlsx' },
      ],
    }),
    command('Delete first row', 3092, { index: 0, type: 0 }),
    command('Add row', 3092, { index: 0, type: 1 }),
    command('Delete first column', 3093, { index: 0, type: 0 }),
    command('Add column', 3093, { index: 0, type: 1 }),
  ],
}
