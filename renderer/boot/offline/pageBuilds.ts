import { askPage } from './askPage.ts'
import { BUILD_VERSION } from './buildFacts.ts'
import { dropOlderBuilds } from './buildCache.ts'
import { scope, type WindowClient } from './workerScope.ts'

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
  const { version, path, hash } = await ask(page)
  if (version === undefined || version === BUILD_VERSION) return
  const url = new URL(page.url)
  // That was the address at first, perhaps a pairing link or the thread of a notification. Only the page knows whether it
  // has been used since.
  if (typeof path === 'string') url.pathname = path
  url.hash = typeof hash === 'string' ? hash : ''
  url.searchParams.set('__quorvane_reload', String(Date.now()))
  await page.navigate(url.href)
}

export async function retireOlderBuilds(): Promise<void> {
  const answers = await Promise.all((await openPages()).map(ask))
  // A page that doesn't answer may be asleep, and wants its own files when it wakes.
  if (answers.every(({ version }) => version === BUILD_VERSION)) await dropOlderBuilds()
}

const openPages = () => scope.clients.matchAll({ type: 'window' })

/** The version is that of the build that it runs. */
const ask = (page: WindowClient) =>
  askPage<{ version: unknown; path: unknown; hash: unknown }>(page, {
    type: 'quorvane-build-activated',
    version: BUILD_VERSION,
  })
