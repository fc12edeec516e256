import {
  assetPrefix,
  base,
  CACHE_NAME,
  fillAsset,
  findStored,
  findStoredPage,
  isHtml,
  isPageOfThisBuild,
  PAGE,
} from './buildCache.ts'
import type { FetchEvent } from './workerScope.ts'

/** If the network takes longer than this to return a page, the stored copy is used. */
const PATIENCE_MS = 500
/** Paths that the host handles itself. Their responses are never stored. */
const HOST_PATHS = ['/api/', '/oauth/', '/.well-known/', '/forward/', '/mcp-apps/']
/** Query parameter of page requests that wait for the host's newest page instead of using the stored copy. */
const RELOAD_MARK = '__quorvane_reload'

/**
 * Answers requests for the build's own files, even without a connection. Leaves other requests to the
 * browser.
 */
export function answerRequest(event: FetchEvent): void {
  const { request } = event
  const url = new URL(request.url)
  if (request.method !== 'GET' || url.origin !== base.origin) return
  const route = base.pathname.slice(0, -1)
  if (url.pathname !== route && !url.pathname.startsWith(`${route}/`)) return
  if (url.pathname === '/ws' || HOST_PATHS.some((path) => url.pathname.startsWith(path))) return
  if (url.pathname.startsWith(assetPrefix)) event.respondWith(answerAsset(request))
  else if (request.mode === 'navigate') event.respondWith(answerNavigation(event, url))
  else event.respondWith(answerOther(request))
}

async function answerAsset(request: Request): Promise<Response> {
  const stored = await findStored(request)
  if (stored && !isHtml(stored)) return stored
  const response = await fetch(request)
  if (!response.ok) return response
  if (isHtml(response)) return new Response('Not found', { status: 404, statusText: 'Not Found' })
  storeInBackground(request, response)
  return response
}

function answerNavigation(event: FetchEvent, url: URL): Promise<Response> {
  const { request } = event
  const online = fetchPage(request)
  event.waitUntil(online.catch(() => undefined))
  const orStored = async () => (await findStoredPage()) ?? Response.error()
  const isReload =
    request.cache === 'no-cache' || request.cache === 'reload' || url.searchParams.has(RELOAD_MARK)
  if (isReload) return online.catch(orStored)
  const patience = new Promise((resolve) => setTimeout(resolve, PATIENCE_MS))
  const stored = patience.then(findStoredPage).then((page) => page ?? online)
  return Promise.race([online, stored]).catch(orStored)
}

async function fetchPage(request: Request): Promise<Response> {
  const response = await fetch(request)
  // If the host is off, a proxy in front of it may answer with an error. Use the stored page in this case.
  if (response.status >= 500) return (await findStoredPage()) ?? response
  if (!response.ok || !isHtml(response)) return response
  // Don't store the page of a newer build, because this cache doesn't have its files.
  const copy = response.clone()
  if (isPageOfThisBuild(await response.clone().text())) await store(PAGE, copy)
  return response
}

async function answerOther(request: Request): Promise<Response> {
  const response = await fetch(request).catch(() => undefined)
  if (response?.ok) storeInBackground(request, response)
  if (response && response.status < 500) return response
  const stored = await findStored(request)
  // Scripts request the page to find out which build the host has. The stored page may be of an older build,
  // so never return it to them.
  return (stored && !isHtml(stored) ? stored : response) ?? Response.error()
}

function storeInBackground(request: Request, response: Response): void {
  const copy = response.clone()
  // Don't store partial responses, nor pages that a script has requested, which may be of another build.
  if (copy.status !== 200 || isHtml(copy)) return
  void store(request, copy)
}

/**
 * Stores a copy of a response. Failures, such as a full disk, are ignored, because the page has the response.
 */
const store = (request: Request | string, copy: Response) =>
  caches
    .open(CACHE_NAME)
    .then((cache) => cache.put(request, copy))
    .catch(() => undefined)

const MAX_FILLS = 4
const MAX_REPORTED = 256

/** Running downloads by address, so that several requests for the same file share one. */
const fills = new Map<string, Promise<void>>()
const waiting: (() => void)[] = []
let running = 0

/**
 * Stores the files that a page has loaded before this worker handled its requests. Only downloads a few at a
 * time, because pages need the connection too.
 */
export async function storeReportedAssets(reported: unknown): Promise<void> {
  const addresses = Array.isArray(reported) ? reported.slice(0, MAX_REPORTED).flatMap(readAssetAddress) : []
  const cache = await caches.open(CACHE_NAME)
  await Promise.allSettled(addresses.map((address) => fillOnce(cache, address)))
}

function readAssetAddress(reported: unknown): string[] {
  if (typeof reported !== 'string' || !URL.canParse(reported, base)) return []
  const { origin, pathname, search } = new URL(reported, base)
  return origin === base.origin && pathname.startsWith(assetPrefix) ? [pathname + search] : []
}

function fillOnce(cache: Cache, address: string): Promise<void> {
  const known = fills.get(address)
  if (known) return known
  const fill = inTurn(async () => {
    const stored = await cache.match(address, { ignoreVary: true })
    if (!stored || isHtml(stored)) await fillAsset(cache, address)
  }).finally(() => fills.delete(address))
  fills.set(address, fill)
  return fill
}

async function inTurn(work: () => Promise<void>): Promise<void> {
  if (running >= MAX_FILLS) await new Promise<void>((resolve) => waiting.push(resolve))
  running++
  try {
    await work()
  } finally {
    running--
    waiting.shift()?.()
  }
}
