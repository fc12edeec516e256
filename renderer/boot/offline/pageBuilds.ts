import { askPage } from './askPage.ts'
import { BUILD_VERSION } from './buildFacts.ts'
import { dropOlderBuilds } from './buildCache.ts'
import { scope, type WindowClient } from './workerScope.ts'

/** Reloads every open page that runs another build, then deletes the builds that no page needs any more. */
export async function refreshPages(): Promise<void> {
  await Promise.allSettled((await openPages()).map(refreshPage))
  await retireOlderBuilds()
}

/**
 * Reloads a page, but only if it answers that it runs another build. A page that doesn't answer may be busy,
 * and a reload could interrupt the user, for example during the first pairing. If such a page does run
 * another build, it reloads itself once it handles the question.
 */
export async function refreshPage(page: WindowClient): Promise<void> {
  const { version, path, hash } = await ask(page)
  if (version === undefined || version === BUILD_VERSION) return
  const url = new URL(page.url)
  // `page.url` is the address with which the page was opened, such as a pairing link or the thread of a
  // notification. Only the page knows its current address.
  if (typeof path === 'string') url.pathname = path
  url.hash = typeof hash === 'string' ? hash : ''
  url.searchParams.set('__quorvane_reload', String(Date.now()))
  await page.navigate(url.href)
}

export async function retireOlderBuilds(): Promise<void> {
  const answers = await Promise.all((await openPages()).map(ask))
  // Keep older builds if a page doesn't answer. It may be asleep, and needs the files of its build when it
  // wakes up.
  if (answers.every(({ version }) => version === BUILD_VERSION)) await dropOlderBuilds()
}

const openPages = () => scope.clients.matchAll({ type: 'window' })

/**
 * Tells a page about this build. The page answers with the `version` of its own build and its current
 * address.
 */
const ask = (page: WindowClient) =>
  askPage<{ version: unknown; path: unknown; hash: unknown }>(page, {
    type: 'quorvane-build-activated',
    version: BUILD_VERSION,
  })
