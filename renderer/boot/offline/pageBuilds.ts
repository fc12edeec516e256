import { BUILD_VERSION } from './buildFacts.ts'
import { dropOlderBuilds } from './buildCache.ts'
import { scope, type WindowClient } from './workerScope.ts'

const PATIENCE_MS = 1000

/** Loads every open page anew that runs another build, and then lets go of what nobody needs any more. */
export async function refreshPages(): Promise<void> {
  await Promise.allSettled((await openPages()).map(refreshPage))
  await retireOlderBuilds()
}

/**
 * Only if the page says that it runs another build. One that is silent is busy, asleep, or none of ours: a reload would
 * cost the user what it is at, the first pairing for example. If it does run another build, it loads itself anew when it
 * comes to read the question.
 */
export async function refreshPage(page: WindowClient): Promise<void> {
  const build = await buildOf(page)
  if (build === undefined || build === BUILD_VERSION) return
  const url = new URL(page.url)
  // As the page was opened: perhaps by a pairing link, which has been used.
  url.hash = ''
  url.searchParams.set('__quorvane_reload', String(Date.now()))
  await page.navigate(url.href)
}

export async function retireOlderBuilds(): Promise<void> {
  const builds = await Promise.all((await openPages()).map(buildOf))
  // A page that doesn't answer may be asleep, and wants its own files when it wakes.
  if (builds.every((build) => build === BUILD_VERSION)) await dropOlderBuilds()
}

const openPages = () => scope.clients.matchAll({ type: 'window' })

/** Nothing when the page does not answer in time. */
function buildOf(page: WindowClient): Promise<unknown> {
  const { port1, port2 } = new MessageChannel()
  return new Promise<unknown>((resolve) => {
    const timer = setTimeout(() => resolve(undefined), PATIENCE_MS)
    port1.onmessage = ({ data }: MessageEvent<{ version?: unknown } | null>) => {
      clearTimeout(timer)
      resolve(data?.version)
    }
    page.postMessage({ type: 'quorvane-build-activated', version: BUILD_VERSION }, [port2])
  }).finally(() => port1.close())
}
