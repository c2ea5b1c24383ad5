import { rm } from 'node:fs/promises'
import { build } from 'vite'
import { pageConfig } from '../vite.config.ts'
import { PAGES } from './pages.ts'

await rm('dist', { recursive: true, force: true })
await Promise.all(PAGES.map(page => build(pageConfig(page))))
console.log('The pages stand in dist/')
