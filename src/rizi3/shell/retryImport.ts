const TRIES = 5
const PAUSE = 2000

/** A file of the page couldn't be loaded although there is a connection. A reload brings the newer build. */
export class MissingFileError extends Error {}

/**
 * Repeats a dynamic import that failed, as soon as the connection is back. Gives up after a few tries that had one: then
 * the file is broken, or gone with a newer build.
 */
export async function retryImport<Module>(load: () => Promise<Module>, tries = TRIES): Promise<Module> {
  try {
    return await load()
  } catch (error) {
    if (tries === 1) throw new MissingFileError(String(error), { cause: error })
  }
  do await new Promise(done => setTimeout(done, PAUSE))
  while (!(await isConnected()))
  return retryImport(load, tries - 1)
}

/** `navigator.onLine` stays true in a network that has lost its own connection, such as a train's. */
async function isConnected(): Promise<boolean> {
  if (!location.protocol.startsWith('http')) return true
  return fetch(location.href, { method: 'HEAD', mode: 'no-cors', cache: 'no-store' }).then(
    () => true,
    () => false,
  )
}
