// Keeps the document editor's files for pages of other sites that show it in a frame: it then opens at once, and without a
// network too. Built files carry their content in their name and never change; the page itself is asked for anew.

const CACHE = 'memo-editor'
const BUILT_FILE = /\/assets\/.+-[\w-]{8,}\.\w+$/
/** Older files go when there are more than this. */
const MOST_FILES = 200

self.addEventListener('install', () => self.skipWaiting())
self.addEventListener('activate', event => event.waitUntil(self.clients.claim()))

self.addEventListener('fetch', event => {
  const { request } = event
  const { origin, pathname } = new URL(request.url)
  if (request.method !== 'GET' || origin !== self.location.origin) return
  if (BUILT_FILE.test(pathname)) event.respondWith(fromCache(request))
  // The query may hold what is nobody's business, so the page is kept without it.
  else if (request.mode === 'navigate') event.respondWith(fromNetwork(request, origin + pathname))
})

async function fromCache(request) {
  const cache = await caches.open(CACHE)
  return (await cache.match(request)) ?? fetchAndKeep(cache, request, request)
}

async function fromNetwork(request, key) {
  const cache = await caches.open(CACHE)
  try {
    return await fetchAndKeep(cache, request, key)
  } catch (error) {
    const kept = await cache.match(key)
    if (kept) return kept
    throw error
  }
}

async function fetchAndKeep(cache, request, key) {
  const response = await fetch(request)
  if (response.ok) {
    await cache.put(key, response.clone())
    const files = await cache.keys()
    await Promise.all(files.slice(0, -MOST_FILES).map(file => cache.delete(file)))
  }
  return response
}
