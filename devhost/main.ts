import { spawn } from 'node:child_process'
import { startHost } from './server.ts'

const port = process.env.PORT || '5180'

try {
  const host = await startHost({ port: Number(port) })
  console.log(`The development host is open at ${host.url}`)
  if (!process.env.CI) openInBrowser(host.url)
} catch (error) {
  console.error(sentenceFor(error as NodeJS.ErrnoException))
  process.exit(1)
}

function sentenceFor({ code, message }: NodeJS.ErrnoException): string {
  if (code === 'EADDRINUSE')
    return `Port ${port} is taken: stop what uses it, or name another one in the environment variable PORT.`
  if (code === 'ERR_SOCKET_BAD_PORT')
    return `The environment variable PORT must be a number from 1 to 65535. It is "${port}".`
  return `The development host could not start: ${message}`
}

function openInBrowser(url: string) {
  const opener = { darwin: 'open', win32: 'explorer' }[process.platform as string] ?? 'xdg-open'
  // A machine without a desktop has nothing to open it with; the address above is enough there.
  spawn(opener, [url], { stdio: 'ignore', detached: true })
    .on('error', () => {})
    .unref()
}
