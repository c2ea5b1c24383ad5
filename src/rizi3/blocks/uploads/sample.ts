/*
 * Gives a sample with one placeholder for up to three pictures.
 */
import { block, type Sample } from '../../editing/content/sample.ts'

export const uploads: Sample = {
  content: [block('imageUpload', [], { accept: 'image/*', limit: 3, nodeId: 'sample-upload' })],
  nodes: { imageUpload: { markdown: null } },
}
