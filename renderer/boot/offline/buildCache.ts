import { BUILD_VERSION, STARTUP_ASSETS } from './buildFacts.ts'
import { scope } from './workerScope.ts'

/*
 * Keeps a copy of each build in a separate cache: the page and the files that it needs at the start, and
 * other files once a page has loaded them.
 */

const CACHE_PREFIX = 'quorvane-pwa-'
export const CACHE_NAME = CACHE_PREFIX + BUILD_VERSION

/** The folder of this service worker, which is also the folder of the page. */
export const base = new URL('./', scope.location.href)
export const assetPrefix = `${base.pathname}assets/`
export const shellPath = (name: string) => new URL(name, base).pathname
export const PAGE = shellPath('./')

export const isHtml = (response: Response) =>
  (response.headers.get('content-type') ?? '').toLowerCase().startsWith('text/html')

/** The page contains the version of its build as a quoted attribute value. */
export const isPageOfThisBuild = (html: string) =>
  html.includes(`"${BUILD_VERSION}"`) || html.includes(`'${BUILD_VERSION}'`)

/**
 * Stores the page and the files that it needs at the start. If one of them fails, deletes the whole copy, so
 * that a later service worker doesn't mistake it for a complete one.
 */
export async function storeBuild(): Promise<void> {
  const cache = await caches.open(CACHE_NAME)
  try {
    const page = await fetch(PAGE, { cache: 'no-store' })
    if (!page.ok || !isHtml(page)) throw new Error('Unavailable application shell')
    const html = await page.clone().text()
    const namesBuild = html.includes('quorvane-build-version')
    if (namesBuild && !isPageOfThisBuild(html)) throw new Error('Application deployment changed')
    const assets = STARTUP_ASSETS ? STARTUP_ASSETS.map(shellPath) : findAssets(html)
    if (assets.length === 0) throw new Error('Application shell has no build assets')
    await Promise.all(assets.map((address) => fillAsset(cache, address)))
    await cache.put(PAGE, page)
  } catch (error) {
    await caches.delete(CACHE_NAME)
    throw error
  }
  // Ignore it if the manifest or the icon can't be loaded, because the app also starts without them.
  await Promise.allSettled(['manifest.webmanifest', 'app-icon.svg'].map((name) => cache.add(shellPath(name))))
}

/**
 * Downloads and stores one file. A host may answer with its page if the file is missing, and the page must
 * never be stored as a script.
 */
export async function fillAsset(cache: Cache, address: string): Promise<void> {
  const response = await fetch(address)
  if (!response.ok || isHtml(response)) throw new Error(`Unavailable build asset: ${address}`)
  await cache.put(address, response)
}

/** Searches the copies of all builds, because an open page of an older build still needs its own files. */
export async function findStored(request: Request | string): Promise<Response | undefined> {
  return caches.match(request, { ignoreVary: true })
}

export async function findStoredPage(): Promise<Response | undefined> {
  const cache = await caches.open(CACHE_NAME)
  return (await cache.match(PAGE, { ignoreVary: true })) ?? findStored(PAGE)
}

/**
 * Deletes the caches of older builds. Those of newer builds are kept, because their workers may still be
 * filling them.
 */
export async function dropOlderBuilds(): Promise<void> {
  const names = await caches.keys()
  const own = names.indexOf(CACHE_NAME)
  const older = names.slice(0, Math.max(own, 0)).filter((name) => name.startsWith(CACHE_PREFIX))
  await Promise.all(older.map((name) => caches.delete(name)))
}

function findAssets(html: string): string[] {
  const addresses = [...html.matchAll(/["']([^"']*\/assets\/[^"']*)["']/g)].map(
    ([, address = '']) => new URL(address, base),
  )
  const own = addresses.filter(({ origin }) => origin === base.origin)
  return [...new Set(own.map(({ pathname, search }) => pathname + search))]
}
