import { newToken, type Person } from '../people.ts'

/** A server request as the pages hand it to the app. */
export interface ServerRequest {
  url: string
  method?: string
  data?: unknown
}

/** Carries out a page's server request against this host's own servers, with the person's login. Gives their answer. */
export async function requestServer(person: Person, request: ServerRequest): Promise<unknown> {
  const address = new URL(request.url, location.origin)
  const isGet = (request.method ?? 'GET').toUpperCase() === 'GET'
  if (isGet) {
    for (const [name, value] of Object.entries(request.data ?? {})) {
      if (value !== undefined && value !== null) address.searchParams.set(name, String(value))
    }
  }
  const response = await fetch(address, {
    method: isGet ? 'GET' : 'POST',
    headers: { authorization: `Bearer ${newToken(person)}`, 'content-type': 'application/json' },
    body: isGet ? undefined : JSON.stringify(request.data ?? {}),
  })
  const isJson = response.headers.get('content-type')?.includes('json')
  if (isJson) return response.json()
  return {
    code: response.ok ? 404 : response.status,
    msg: `No server answers at ${address.pathname}`,
    data: null,
  }
}
