import { spawn } from 'node:child_process'
import { startHost } from './server.ts'

const port = Number(process.env.PORT ?? 5180)

try {
  const host = await startHost({ port })
  console.log(`The development host is open at ${host.url}`)
  if (!process.env.CI) openInBrowser(host.url)
} catch (error) {
  const taken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE'
  console.error(
    taken
      ? `Port ${port} is taken: stop what uses it, or name another one in the environment variable PORT.`
      : `The development host could not start: ${(error as Error).message}`,
  )
  process.exit(1)
}

function openInBrowser(url: string) {
  const opener = { darwin: 'open', win32: 'explorer' }[process.platform as string] ?? 'xdg-open'
  // A machine without a desktop has nothing to open it with; the address above is enough there.
  spawn(opener, [url], { stdio: 'ignore', detached: true })
    .on('error', () => {})
    .unref()
}
