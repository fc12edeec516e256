/*
 * Checks what a window can still do while its host or its network is away, and how it catches up
 * afterwards. The connection is cut by restarting the host, by Playwright's offline mode, or by
 * routes that make requests fail. Where a reload depends on stored data, the `keeps…` helpers
 * first wait until the browser has written it, because the reload would otherwise race with those
 * writes. Further journeys cover new builds and push messages, which both go through the service
 * worker; one of them runs in a browser that Playwright doesn't control.
 */
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { BrowserContext, Page, Worker } from 'playwright-core'
import { expect } from 'vitest'
import { ensureBrowser } from '../bin/browser.mjs'
import { launchEngine } from '../host/chromium/launchEngine.ts'
import { journey } from './harness/journey.ts'
import type { ThreadSnapshot } from '../renderer/contracts/records/threads/threadSnapshot.ts'
import { readConversation } from '../host/testing/readHistory.ts'
import { openReview } from './steps/git.ts'
import { openHosts } from './steps/remoteAccess.ts'
import { settingRow } from './steps/settings.ts'
import { scripted } from './world/world.ts'

const offline = true
// Browsers report each failed request. They also report that push messages don't work in the windows of
// tests.
const expectedErrors = [/ERR_|WebSocket connection|Push API in incognito/]

journey(
  'starts offline with the last threads, and continues when the host is back',
  { on: ['phone', 'browser'], offline, expectedErrors: [...expectedErrors, /409/] },
  async ({ page, openThread, reload, restartHost, world, send }) => {
    await openThread(world.threads.finished)
    const answer = page.getByText('That was the tour.')
    await answer.waitFor()
    // The reload below happens without a host. It needs the client's files, the choice of the open
    // thread and the conversation itself, so the three `keeps…` calls must finish before the host
    // stops.
    await keepsClient(page)
    await keepsView(page, world.threads.finished)
    await send(scripted('What about the bread?', { say: 'It is in the oven.' }))
    const newest = page.getByText('It is in the oven.', { exact: true })
    await newest.waitFor()
    await keepsAnswer(page, 'It is in the oven.')
    await restartHost(async () => {
      await reload()
      await answer.waitFor()
      await newest.waitFor()
      await page.getByText("The host can't be reached.").first().waitFor()
      // The lost connection is reported as a plain message and must not raise an alert as well.
      expect(await page.getByRole('alert').count()).toBe(0)
    })
    await page.getByText("The host can't be reached.").first().waitFor({ state: 'detached' })
    await send('Are you back?')
    await page.getByText('Are you back?').last().waitFor()
  },
)

journey(
  'a phone that was offline during a commit shows that a hook rejected it, even after a reload',
  { on: ['phone'], offline, expectedErrors: [...expectedErrors, /422/] },
  async (app) => {
    const { page, press, reload, world } = app
    const { bakery } = world.projects
    const hook = '.git/hooks/pre-commit'
    // The hook creates `.git/began`, waits for `.git/go`, then prints its reason and fails. These
    // two files let the test cut the connection while the commit is surely running, and decide
    // when it is rejected. Git runs the hook in the top folder of the work tree, so the relative
    // paths fit.
    bakery.write({
      [hook]:
        '#!/bin/sh\n: > .git/began\nuntil [ -e .git/go ]; do sleep 0.1; done\necho Too sweet.\nexit 1\n',
    })
    // Git ignores a hook that isn't executable, and the commit would then succeed.
    chmodSync(join(bakery.path, hook), 0o755)
    await openReview(app)
    await page.getByRole('textbox', { name: 'Commit message' }).last().fill('More sugar')
    await press(page.getByRole('button', { name: 'Commit and push', exact: true }))
    await page.getByText('Committing…').waitFor()
    await expect.poll(() => existsSync(join(bakery.path, '.git/began'))).toBe(true)
    await page.context().setOffline(true)
    await reload()
    await page.getByText('Committing…').waitFor({ state: 'detached' })
    // The hook may fail only now, while the phone is still offline, so the page can't learn of the
    // rejection before it reconnects.
    bakery.write({ '.git/go': '' })
    await page.context().setOffline(false)
    await page.getByText('Too sweet.').waitFor()
  },
)

journey(
  'shows "Loading…" until the styles of the page have loaded',
  { on: ['browser'], expectedErrors },
  async ({ page, openThread, world }) => {
    let send = () => {}
    // The promise runs its callback at once, so `send` is already the real resolver when the route
    // is set up. Style sheets are held back until it is called.
    const isSlow = new Promise<void>((resolve) => (send = resolve))
    await page.route('**/assets/*.css', async (route) => {
      await isSlow
      await route.continue()
    })
    const bootScreen = page.locator('#quorvane-boot').getByText('Loading…')
    // Waiting for the load event would hang here, because that event waits for the style sheets,
    // which are released only further down.
    await page.reload({ waitUntil: 'commit' })
    await bootScreen.waitFor()
    send()
    await bootScreen.waitFor({ state: 'hidden' })
    await openThread(world.threads.finished)
  },
)

journey(
  'lists the hosts while they are offline, even if the list was never opened before',
  { on: ['phone'], offline, loadsLate: true, expectedErrors },
  async (app) => {
    await keepsClient(app.page)
    await app.restartHost(async () => {
      await app.reload()
      // The list is opened for the first time here, so nothing from an earlier visit can help the
      // page.
      await openHosts(app)
      await app.page.getByRole('listitem').getByText('Offline').waitFor()
    })
  },
)

journey(
  'a setting can be changed while the host is away',
  { on: ['tablet'], loadsLate: false, expectedErrors },
  async (app) => {
    const { page, press } = app
    // Add a route, because Playwright then disables the browser's cache. The reloaded page has to fetch all
    // files, as after an update.
    await page.route('**/copies', (route) => route.abort())
    await app.reload()
    await press(page.getByRole('button', { name: 'Settings', exact: true }))
    await press(page.getByRole('button', { name: 'Notifications', exact: true }))
    const sound = settingRow(app, 'notifications.playNotificationSound')
    await sound.waitFor()
    await app.settle()
    await app.restartHost(async () => {
      // The sound is on at first, so one press turns it off. The page must show this without an
      // answer from the host.
      await press(sound.locator('label'))
      await sound.getByRole('switch', { checked: false }).waitFor()
      // A message about a failed save could appear late, so its absence is checked only after a
      // second.
      await wait(1000)
      expect(await page.getByText("The setting wasn't saved.").count()).toBe(0)
    })
  },
)

journey(
  'reloads a conversation after a failed request, and never applies a Stop to a later turn',
  { on: ['phone'], expectedErrors: [...expectedErrors, /409/] },
  async ({ page, press, openThread, send, world }) => {
    // Only the first request for the history fails, so the conversation appears only if the page
    // asks again by itself.
    await page.route('**/api/threads/*/history*', (route) => route.abort(), { times: 1 })
    await openThread(world.threads.finished)
    await page.getByText('That was the tour.').waitFor()

    const { bakery } = world.projects
    const { id: threadId } = world.threads.finished
    // Builds a script step that blocks the agent until the named file exists in `.git`, where it
    // doesn't count as a change to the project. `kneaded` ends the first turn, and `baked` lets
    // the second one continue.
    const until = (gate: string) => ({ run: `until [ -e .git/${gate} ]; do sleep 0.1; done` })
    await send(scripted('Knead', { say: 'Kneading' }, until('kneaded')))
    await page.getByText('Kneading', { exact: true }).waitFor()
    const { config } = (await world.client.get<ThreadSnapshot>(`/api/threads/${threadId}/history`)).thread
    const prompt = scripted('Bake', { say: 'Baking' }, until('baked'), { say: 'Golden brown' })
    await world.client.call('queueThreadFollowUp', { threadId, prompt, config })
    // The order creates the race. Stop is pressed offline during `Knead`, then that turn ends and
    // `Bake` starts, and only afterwards can the request get through. Its target is over by then,
    // so `Bake` must run on to `Golden brown`.
    await page.context().setOffline(true)
    await press(page.getByRole('button', { name: 'Stop', exact: true }))
    bakery.write({ '.git/kneaded': '' })
    await expect.poll(() => readConversation(world.client, threadId)).toContain('agent: Baking')
    await page.context().setOffline(false)
    await page.getByText('What you wanted to stop had already ended.').waitFor()
    bakery.write({ '.git/baked': '' })
    await page.getByText('Golden brown', { exact: true }).waitFor()
  },
)

journey(
  'restores the first message of a new thread that never reached the host',
  { on: ['browser'], expectedErrors: [/ERR_|WebSocket connection|404/] },
  async ({ page, press, send, openThread, world }) => {
    // Sends the first message of a new thread while requests about threads fail, and returns the
    // thread's id. The id is the second-last part of the failed address: `…/threads/abc/command`
    // gives `abc`. The wait for the failure begins before the message is sent, so that it can't be
    // missed.
    async function sendAndLoseHost(prompt: string): Promise<string> {
      await press(page.getByRole('button', { name: /^New thread/ }).first())
      // Make only the requests about threads fail. The window then still considers the host reachable, and
      // retries until the user leaves the page.
      await page.route('**/api/threads/**', (route) => route.abort())
      const attempt = page.waitForEvent('requestfailed', (request) => request.url().endsWith('/command'))
      await send(prompt)
      return (await attempt).url().split('/').at(-2)!
    }
    async function leaveAndComeBack(): Promise<void> {
      await page.goto('about:blank')
      // The routes are removed only once the page is gone. Earlier, one of its retries could still
      // deliver the message.
      await page.unrouteAll()
      await page.goBack()
    }
    // The message never reached the host, so the page can return to this thread only if the
    // browser has stored that it was open.
    await keepsView(page, { id: await sendAndLoseHost('Did you get this?') })
    await leaveAndComeBack()
    await page.getByText("“Did you get this?” didn't reach its host.").waitFor()
    await page.getByRole('textbox', { name: 'Message', exact: true }).getByText('Did you get this?').waitFor()
    await press(page.getByRole('button', { name: 'Send', exact: true }))
    await page.getByText('I am the practice agent').waitFor()

    // The message must also survive if the user has switched to another thread before leaving the page.
    await sendAndLoseHost('And this?')
    await openThread(world.threads.finished)
    // Waits until the other thread is stored as the open one. The notice below then can't depend
    // on returning to the unsent thread.
    await keepsView(page, world.threads.finished)
    await leaveAndComeBack()
    await page.getByText("“And this?” didn't reach its host.").waitFor()
  },
)

journey(
  'shows the duration of turns that ended while the phone was offline, and can fork from them',
  { on: ['phone'], expectedErrors },
  async ({ page, openThread, world }) => {
    // Each turn waits 1100 ms, so that it lasts longer than a full second and has a duration to
    // show.
    const thread = await world.addThread({
      title: 'Bake',
      prompt: scripted('Heat the oven', { wait: 1100 }, { say: 'Hot.' }),
    })
    await openThread(thread)
    await page.getByText('Hot.', { exact: true }).waitFor()
    await page.context().setOffline(true)
    for (const bread of ['Rye', 'Spelt'])
      await world.prompt(thread, scripted(`Bake ${bread}`, { wait: 1100 }, { say: `${bread} is baked.` }))
    await page.context().setOffline(false)
    await page.getByText('Spelt is baked.', { exact: true }).waitFor()
    // One turn ended while the phone was online and two while it was offline, which makes three
    // durations. Likewise, at least three places to fork from are expected.
    await expect.poll(() => page.getByText(/^Worked for \d/).count()).toBe(3)
    await expect.poll(() => page.getByRole('button', { name: 'Fork from here' }).count()).toBeGreaterThan(2)
  },
)

journey(
  'keeps a new thread waiting while the phone is offline, and starts it afterwards',
  { on: ['phone'], loadsLate: false, expectedErrors },
  async ({ page, press, send }) => {
    await press(page.getByRole('button', { name: /^New thread/ }).first())
    // Let the requests fail before the phone goes offline: once the window knows that it can't reach the
    // host, it sends nothing.
    await page.route('**/api/threads/**', (route) => route.abort())
    await send('Did you get this?')
    await page.getByText(/^Working for|Sending your message/).waitFor()
    await page.context().setOffline(true)
    await page.getByText('Waiting for the host').waitFor()
    // With the route gone, only the offline mode holds the message back, so going online alone
    // must start the thread.
    await page.unrouteAll()
    await page.context().setOffline(false)
    await page.getByText('I am the practice agent').waitFor()
  },
)

journey(
  'reloads an open page once for each new build, but not while it has unsaved text',
  { on: ['browser'], offline, expectedErrors },
  async ({ world, pairingLink }) => {
    const user = await openOwnBrowser(join(world.folder, 'own-browser'), await pairingLink())
    try {
      // Wait until the service worker has stored the whole client, and serves the page.
      await user.sees(() => navigator.serviceWorker.controller !== null)
      let former = await user.evaluate(buildOfPage)
      // Each round puts a made-up version into the client's files, which then count as a new
      // build. The second round starts from the first one's result: `feedfacefeedface` is `former`
      // by then, and `beefbeefbeefbeef` replaces it. This shows that an updated page can be
      // updated again.
      for (const next of ['feedfacefeedface', 'beefbeefbeefbeef']) {
        // Both files carry the version and must agree. The changed service worker file is also
        // what makes the browser install a new worker.
        for (const file of ['index.html', 'service-worker.js']) {
          const path = join(world.folder, 'client', file)
          writeFileSync(path, readFileSync(path, 'utf8').replaceAll(former, next))
        }
        const loads = user.loads()
        // Simulates that the device is online again, which makes the page look for a new build.
        const comeBack = () => user.evaluate(() => void window.dispatchEvent(new Event('online')))
        // Cancelling `beforeunload` is how a page declares unsaved work. `letGo` is stored on the
        // window, because a later `evaluate` has no other way to reach `hold`.
        await user.evaluate(() => {
          const hold = (event: Event) => event.preventDefault()
          window.addEventListener('beforeunload', hold)
          Object.assign(window, { letGo: () => window.removeEventListener('beforeunload', hold) })
        })
        await comeBack()
        // Each attempt first stops the old worker if a new one is waiting. The new build must be
        // ready before the pause below, or the page would stay only for lack of an update.
        await expect.poll(() => user.letWorkerRest().then(() => user.evaluate(hasNewWorker)), SLOW).toBe(true)
        await wait(3000) // The page must not reload in this time.
        expect(await user.evaluate(buildOfPage)).toBe(former)
        expect(await user.evaluate(() => document.getElementById('quorvane-boot')?.hidden)).toBe(true)
        await user.evaluate(() => (window as unknown as { letGo: () => void }).letGo())
        await comeBack()
        const buildAfterRest = () => user.letWorkerRest().then(() => user.evaluate(buildOfPage))
        // The question can fail while the page is reloading. Such an attempt counts as a page
        // without a version, and the poll goes on.
        await expect.poll(() => buildAfterRest().catch(() => ''), SLOW).toBe(next)
        await user.sees(() => document.documentElement.hasAttribute('data-content-ready'))
        // The old build's files must be removed too, so only the new cache may remain.
        await expect.poll(() => user.evaluate(() => caches.keys()), SLOW).toEqual([`quorvane-pwa-${next}`])
        await wait(3000) // The page must not reload a second time.
        expect(user.loads()).toBe(loads + 1)
        expect(await user.evaluate(() => location.search)).toBe('')
        former = next
      }
    } finally {
      await user.close()
    }
  },
)

journey(
  'reloads a page without a service worker when files of its old build are missing',
  { on: ['phone'], loadsLate: true, expectedErrors: [...expectedErrors, /404/] },
  async ({ page, press }) => {
    const former = await page.evaluate(buildOfPage)
    // Scripts are missing until the page navigates. The missing file must therefore cause a
    // reload, which then receives the new version and can load its scripts again.
    await page.route('**/assets/*.js', (route) => route.fulfill({ status: 404 }))
    await page.route(
      ({ pathname }) => pathname === '/',
      async (route) => {
        const response = await route.fetch()
        // Has to come before the page is delivered, because the new page requests its scripts
        // right away. Other requests for `/` leave the scripts missing.
        if (route.request().isNavigationRequest()) await page.unroute('**/assets/*.js')
        await route.fulfill({
          response,
          body: (await response.text()).replaceAll(former, 'feedfacefeedface'),
        })
      },
    )
    // Disable long timers, to find pages that only continue after a timeout when they wait for a service
    // worker.
    await page.evaluate(() => {
      const start = setTimeout
      // A timer of 5000 ms or more never starts, and the caller gets 0, which isn't the id of any
      // timer. Shorter ones run as usual. The replacement belongs to this window, so it disappears
      // with the reload.
      const startSoon = (act: () => void, delay = 0) => (delay < 5000 ? start(act, delay) : 0)
      Object.assign(window, { setTimeout: startSoon })
    })
    await press(page.getByRole('button', { name: 'More', exact: true }))
    // Opening this view makes the page fetch a script that it hasn't loaded yet, which now gives a
    // 404.
    await press(page.getByRole('dialog').getByText('Schedules'))
    await expect.poll(() => page.evaluate(buildOfPage).catch(() => ''), SLOW).toBe('feedfacefeedface')
  },
)

journey(
  "notifies about a thread only while no page is visible, and opens only Quorvane's own pages",
  { on: ['browser'], offline, notifies: true, expectedErrors },
  async ({ page, world, ready }) => {
    await keepsClient(page)
    const context = page.context()
    await context.grantPermissions(['notifications'])
    const worker = context.serviceWorkers()[0]!
    const { id: threadId, title } = world.threads.finished
    const message = { title, body: 'Finished', threadId, url: `/thread/${threadId}` }
    // Asks inside the service worker, which owns the notifications. `renotify` isn't known to
    // every browser, hence the check with `in`.
    const shown = () =>
      worker.evaluate(async () => {
        const { registration } = globalThis as unknown as { registration: ServiceWorkerRegistration }
        const notifications = await registration.getNotifications()
        return notifications.map((each) => [each.title, each.tag, 'renotify' in each && each.renotify])
      })

    const push = await pushService(context, page, new URL(page.url()).origin)
    await push(message)
    expect(await shown()).toEqual([]) // No notification, because the page is visible.
    const home = page.url()
    await page.goto('about:blank')
    // The string holds one backslash, which web addresses treat like a slash. `/\evil.test` would
    // therefore lead to another host, although it looks like a path.
    await push({ ...message, url: '/\\evil.test' })
    await push({ ...message, body: 'Earlier' })
    await push(message)
    // All three messages are about the same thread and share its tag, so one notification remains.
    // `renotify` makes a replacement alert the user again.
    await expect.poll(shown).toEqual([[title, `quorvane-thread-${threadId}`, true]])

    await page.goto(home)
    await ready()
    await page.keyboard.press('Control+,')
    await page.getByRole('navigation', { name: 'Settings' }).waitFor()
    // This mark would be lost if the page loaded again. Finding it after the click proves that the
    // thread was opened within the running page.
    await page.evaluate(() => Object.assign(window, { isSamePage: true }))
    await clickNotification(worker)
    await page.getByText('That was the tour.').waitFor()
    await page.getByRole('navigation', { name: 'Settings' }).waitFor({ state: 'detached' })
    expect(page.url()).toBe(home)
    expect(await page.evaluate('window.isSamePage')).toBe(true)
    await expect.poll(shown).toEqual([]) // Opening the thread removes its notification.
  },
)

/** Returns a function that delivers push messages as the browser maker's service would. */
async function pushService(context: BrowserContext, page: Page, origin: string) {
  const session = await context.newCDPSession(page)
  // The listener must exist before `ServiceWorker.enable`, which makes the browser report its
  // registrations. The event can fire several times, but only the first `resolve` counts.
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

/**
 * Simulates a click on a notification, since headless browsers show none. `waitUntil` and bringing a page to
 * the front only work for real clicks, so their errors are ignored.
 */
const clickNotification = (worker: Worker) =>
  worker.evaluate(async () => {
    const scope = globalThis as unknown as EventTarget & {
      registration: ServiceWorkerRegistration
      ExtendableEvent: { prototype: { waitUntil: (work: Promise<unknown>) => void } }
      NotificationEvent: new (type: string, options: { notification: Notification | undefined }) => Event
    }
    // The replacement stays for as long as this worker runs. Nothing waits for the work any more,
    // so the test has to wait for its visible results.
    scope.ExtendableEvent.prototype.waitUntil = (work) => void work.catch(() => undefined)
    // Takes only the first notification. If there is none, the event can't be constructed, and the
    // click fails with an error.
    const [notification] = await scope.registration.getNotifications()
    scope.dispatchEvent(new scope.NotificationEvent('notificationclick', { notification }))
  })

/** Waits until the browser has stored the whole client, and serves the page from that copy. */
const keepsClient = (page: Page) =>
  page.waitForFunction(async () => {
    // An active worker isn't enough, since it may not control the page yet. Exactly one cache also
    // rules out a moment in which two builds are stored side by side.
    await navigator.serviceWorker.ready
    return navigator.serviceWorker.controller !== null && (await caches.keys()).length === 1
  })

/** Waits until the browser has stored that this thread is open, so that a reload opens it again. */
const keepsView = (page: Page, { id }: { id: string }) =>
  expect
    .poll(async () => {
      const records = await readStore<{ value?: { state?: { view?: object } } }>(page, VIEW)
      // Looks for the id anywhere in the stored views. A record without a view adds no text, since
      // `join` leaves out undefined values.
      return records.map(({ value }) => JSON.stringify(value?.state?.view)).join()
    })
    .toContain(id)

/** Waits until the browser has cached this answer, which it does a moment after the turn has ended. */
const keepsAnswer = (page: Page, answer: string) =>
  expect
    .poll(async () => JSON.stringify(await readStore(page, CONVERSATIONS)))
    .toContain(JSON.stringify(answer))

/**
 * Each pair names a database and one of its stores, in the order in which `readStore` unpacks
 * them.
 */
const VIEW = ['quorvane-renderer-cache', 'records'] as const
const CONVERSATIONS = ['quorvane-browser-cache', 'threadSnapshots'] as const

/** Returns all records that the page's browser has in this store of an IndexedDB database. */
const readStore = <Stored>(page: Page, place: readonly [database: string, store: string]) =>
  page.evaluate(async ([name, store]) => {
    // Defined in here because Playwright runs this function in the page, where the names of this
    // module don't exist. Only `place` is handed over.
    const answerOf = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result)
        request.onerror = () => reject(request.error!)
      })
    const opening = indexedDB.open(name)
    // Opening a database that doesn't exist creates an empty one, which would later keep the client from
    // creating its own. Prevent that.
    opening.onupgradeneeded = () => opening.transaction!.abort()
    // If the database doesn't exist yet, the abort above makes the request fail, and the error
    // reaches the caller.
    const database = await answerOf(opening)
    try {
      return (await answerOf(database.transaction(store).objectStore(store).getAll())) as Stored[]
    } finally {
      // A connection left open could block the client when it wants to upgrade or delete its
      // database.
      database.close()
    }
  }, place)

/**
 * For steps that depend on service workers or reloads: asks every half second, for up to 90
 * seconds.
 */
const SLOW = { interval: 500, timeout: 90_000 }

/** Whether a new service worker is active, while the files of the page's own build are still cached. */
const hasNewWorker = async () => {
  // Without a registration, both values are undefined, and the number of caches alone decides. A
  // worker that neither installs nor waits has become active.
  const { installing, waiting } = (await navigator.serviceWorker.getRegistration()) ?? {}
  return !installing && !waiting && (await caches.keys()).length === 2
}

/**
 * Runs in the page, so it must not use anything from this module. A page without the tag yields an
 * empty text instead of an error.
 */
const buildOfPage = () =>
  document.querySelector<HTMLMetaElement>('meta[name="quorvane-build-version"]')?.content ?? ''

/**
 * Opens a browser without Playwright, which keeps every service worker alive that it has seen. An old one
 * would never end, and its successor would keep waiting.
 */
async function openOwnBrowser(profileDir: string, address: string) {
  const engine = await launchEngine({ program: await ensureBrowser(), profileDir })
  const { targetId } = await engine.send<{ targetId: string }>('Target.createTarget', { url: address })
  // With `flatten`, messages for the page use the same connection as those for the browser and are
  // told apart by `sessionId`. Calls that concern the page therefore have to pass it.
  const { sessionId } = await engine.send<{ sessionId: string }>('Target.attachToTarget', {
    targetId,
    flatten: true,
  })
  // The first load may be over before its event is reported, so only the difference between two
  // readings is meaningful.
  let loads = 0
  engine.on('Page.loadEventFired', () => (loads += 1), sessionId)
  await engine.send('Page.enable', {}, sessionId)
  await engine.send('ServiceWorker.enable', {}, sessionId)
  // Sends the function's source text to the page and calls it there, as in `(() =>
  // location.search)()`. It can't use variables from outside, and its result must be plain data,
  // because it is returned by value. Promises are awaited, and an exception in the page is thrown
  // here as an error.
  async function evaluate<T>(ask: () => T): Promise<Awaited<T>> {
    const question = { expression: `(${String(ask)})()`, awaitPromise: true, returnByValue: true }
    const { result, exceptionDetails } = await engine.send<{
      result: { value: Awaited<T> }
      exceptionDetails?: { text: string }
    }>('Runtime.evaluate', question, sessionId)
    if (exceptionDetails) throw new Error(exceptionDetails.text)
    return result.value
  }
  return {
    evaluate,
    /**
     * Stops the old service worker if a new one is waiting for its end. An idle worker ends by itself only
     * after seconds, or minutes on a busy machine.
     */
    async letWorkerRest() {
      const hasSuccessor = await evaluate(
        async () => !!(await navigator.serviceWorker.getRegistration())?.waiting,
      )
      // Stops all workers, not just the old one. The browser starts a worker again when an event
      // needs it.
      if (hasSuccessor) await engine.send('ServiceWorker.stopAllWorkers', {}, sessionId)
    },
    loads: () => loads,
    // A page that is just loading may be unable to answer. That counts as "no", and the poll asks
    // again.
    sees: (ask: () => boolean) => expect.poll(() => evaluate(ask).catch(() => false), SLOW).toBe(true),
    close: () => engine.close(),
  }
}
