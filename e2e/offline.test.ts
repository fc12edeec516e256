import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { BrowserContext, Page, Worker } from 'playwright-core'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'

const offline = true
// The browser tells of every request that finds nobody, and that a test's window gets no messages from its maker.
const expectedErrors = [/ERR_|WebSocket connection|Push API in incognito/]

journey(
  'starts without its host, shows what it has, and goes on when the host is back',
  { on: ['phone', 'browser'], offline, expectedErrors },
  async ({ page, openThread, reload, restartHost, world, send }) => {
    await openThread(world.threads.finished)
    const answer = page.getByText('That was the tour.')
    await answer.waitFor()
    await keepsClient(page)
    await restartHost(async () => {
      await reload()
      await answer.waitFor()
      await page.getByText('The host is out of reach.').first().waitFor()
      expect(await page.getByRole('alert').count()).toBe(0)
    })
    await page.getByText('The host is out of reach.').first().waitFor({ state: 'detached' })
    await send('Are you back?')
    await page.getByText('Are you back?').last().waitFor()
  },
)

journey(
  'takes an open page over to a new build, once',
  { on: ['browser'], offline, expectedErrors },
  async ({ page, world, ready }) => {
    await keepsClient(page)
    let loads = 0
    page.on('load', () => (loads += 1))
    const former = await buildOf(page)
    const next = 'feedfacefeedface'
    for (const file of ['index.html', 'service-worker.js']) {
      const path = join(world.folder, 'client', file)
      writeFileSync(path, readFileSync(path, 'utf8').replaceAll(former, next))
    }
    // As when the app comes back to the front. A look for updates that runs already may have seen the old one, and the
    // browser lets the former worker end its work first.
    const comeBack = () => page.evaluate(() => void window.dispatchEvent(new Event('online')))
    const session = await page.context().newCDPSession(page)
    await session.send('ServiceWorker.enable')
    await expect
      .poll(
        async () => {
          await comeBack().catch(() => undefined)
          await page.waitForTimeout(4000)
          const build = await buildOf(page).catch(() => '')
          // The new worker waits for the former, which was seen not to end by itself here.
          if (build === former) await session.send('ServiceWorker.stopAllWorkers')
          return build
        },
        { interval: 5000, timeout: 90_000 },
      )
      .toBe(next)
    await ready()
    await expect
      .poll(() => comeBack().then(() => page.evaluate(() => caches.keys())), {
        interval: 5000,
        timeout: 90_000,
      })
      .toEqual([`quorvane-pwa-${next}`])
    await page.waitForTimeout(3000) // Long enough for a second reload to begin.
    expect(loads).toBe(1)
    expect(await page.evaluate(() => location.search)).toBe('')
  },
)

journey(
  'tells of a thread while nobody looks, and leads only to its own pages',
  { on: ['browser'], offline, expectedErrors },
  async ({ page, world, ready }) => {
    await keepsClient(page)
    const context = page.context()
    await context.grantPermissions(['notifications'])
    const worker = context.serviceWorkers()[0]!
    const { id: threadId, title } = world.threads.finished
    const message = { title, body: 'Finished', threadId, url: `/thread/${threadId}` }
    const shown = () =>
      worker.evaluate(async () => {
        const { registration } = globalThis as unknown as { registration: ServiceWorkerRegistration }
        return (await registration.getNotifications()).map(({ title, tag }) => [title, tag])
      })

    const push = await pushService(context, page, new URL(page.url()).origin)
    await push(message)
    expect(await shown()).toEqual([]) // The page is in sight.
    const home = page.url()
    await page.goto('about:blank')
    await push({ ...message, url: '/\\evil.test' })
    await push({ ...message, body: 'Earlier' })
    await push(message)
    await expect.poll(shown).toEqual([[title, `quorvane-thread-${threadId}`]])

    await page.goto(home)
    await ready()
    await clickNotification(worker)
    await page.getByText('That was the tour.').waitFor()
    expect(page.url()).toBe(home)
  },
)

/** Delivers messages as the browser maker's service would. */
async function pushService(context: BrowserContext, page: Page, origin: string) {
  const session = await context.newCDPSession(page)
  const registered = new Promise<string>((resolve) =>
    session.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
      const [own] = registrations.filter(({ scopeURL }) => scopeURL === `${origin}/`)
      if (own) resolve(own.registrationId)
    }),
  )
  await session.send('ServiceWorker.enable')
  const registrationId = await registered
  return (message: object) =>
    session.send('ServiceWorker.deliverPushMessage', {
      origin: `${origin}/`,
      registrationId,
      data: JSON.stringify(message),
    })
}

/** A browser without a screen has nothing to click on, and scripts may neither prolong such an event nor bring pages to the front. */
const clickNotification = (worker: Worker) =>
  worker.evaluate(async () => {
    const scope = globalThis as unknown as EventTarget & {
      registration: ServiceWorkerRegistration
      ExtendableEvent: { prototype: { waitUntil: (work: Promise<unknown>) => void } }
      NotificationEvent: new (type: string, options: { notification: Notification | undefined }) => Event
    }
    scope.ExtendableEvent.prototype.waitUntil = (work) => void work.catch(() => undefined)
    const [notification] = await scope.registration.getNotifications()
    scope.dispatchEvent(new scope.NotificationEvent('notificationclick', { notification }))
  })

/** Waits until the browser has a whole copy and serves the page from it. */
const keepsClient = (page: Page) =>
  page.waitForFunction(async () => {
    await navigator.serviceWorker.ready
    return navigator.serviceWorker.controller !== null && (await caches.keys()).length === 1
  })

const buildOf = (page: Page) =>
  page.evaluate(
    () => document.querySelector<HTMLMetaElement>('meta[name="quorvane-build-version"]')?.content ?? '',
  )
