import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { type AttachmentServices, configureGrid, type GridAttachment } from '../../core/index.ts'
import { AttachmentPanel } from './AttachmentPanel.tsx'

test('the first click on a file opens it, also when its address has to be asked for', async () => {
  const openLink = vi.fn()
  configureGrid({ openLink })
  const plan: GridAttachment = { fileId: 'plan', fileName: 'plan.pdf', fileSize: 1, type: 'File' }
  const services: AttachmentServices = {
    maxFiles: 9,
    maxFileSize: 9,
    upload: vi.fn(),
    resolve: async ({ fileName }) => `https://files.test/${fileName}`,
  }
  const context = {
    tableId: 'table',
    rowId: 'row',
    fieldId: 'files',
    current: [plan],
    getCurrent: () => [plan],
    canEdit: () => false,
    subscribe: () => () => {},
    onSubmit: vi.fn(),
  }
  await render(<AttachmentPanel context={context} services={services} />)
  await page.getByRole('button', { name: 'plan.pdf' }).first().click()
  await expect.poll(() => openLink.mock.calls).toEqual([['https://files.test/plan.pdf']])
})
