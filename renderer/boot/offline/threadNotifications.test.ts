/*
 * Runs the worker's notification code against stubs of the globals it uses. The first test sends
 * one push message under different page visibilities and push services, and compares the
 * notifications ever shown with those still open. The second clicks a notification and records the
 * order in which a page opens the thread, comes to the front or navigates. The tests share the
 * stubs, so each sets the parts it depends on.
 */
import { expect, it, vi } from 'vitest'

/**
 * Hoisted above the imports, so that the globals exist before the module under test loads.
 */
const shown = vi.hoisted(() => {
  const open = new Set<string>()
  const all: string[] = []
  const registration = {
    endpoint: '',
    pushManager: { getSubscription: async () => ({ endpoint: registration.endpoint }) },
    showNotification: async (title: string) => void (open.add(title), all.push(title)),
    // Ignores the tag and returns whatever is open, which is enough because a case shows at most
    // one notification.
    getNotifications: async () => [...open].map((title) => ({ close: () => open.delete(title) })),
  }
  const page = { url: 'https://desk.test/', visibilityState: 'visible' }
  Object.assign(globalThis, {
    __QUORVANE_BUILD_VERSION__: 'new',
    __QUORVANE_STARTUP_ASSET_URLS__: null,
    __QUORVANE_NOTIFICATION_ICON__: 'icon.png',
    location: new URL('https://desk.test/service-worker.js'),
    registration,
    clients: { matchAll: async () => [page] },
  })
  return { open, all, registration, page }
})
const { openNotification, showThreadNotification } = await import('./threadNotifications.ts')

const news = JSON.stringify({ title: 'Bake rolls', body: 'Done', threadId: 'a', url: '/thread/a' })

it.each([
  [
    'shows a notification while no page is visible',
    'hidden',
    'https://web.push.apple.com/a',
    ['Bake rolls'],
    ['Bake rolls'],
  ],
  ['shows no notification while a page is visible', 'visible', 'https://fcm.googleapis.com/a', [], []],
  [
    "briefly shows a notification while a page is visible if Apple's service delivered it",
    'visible',
    'https://web.push.apple.com/a',
    ['Quorvane'],
    [],
  ],
])('a push message %s', async (_name, visibilityState, endpoint, all, open) => {
  shown.open.clear()
  shown.all.length = 0
  shown.page.visibilityState = visibilityState
  shown.registration.endpoint = endpoint
  await showThreadNotification(news)
  expect([shown.all, [...shown.open]]).toEqual([all, open])
})

it.each([
  ['that is awake, before it comes to the front', 'awake', ['opens', 'front']],
  ['that is suspended until it comes to the front', 'asleep', ['front', 'opens']],
  ['that never responds, by reloading it', 'silent', ['front', 'https://desk.test/thread/a']],
])('opens the thread of a clicked notification in a page %s', async (_name, state, expected) => {
  const steps: string[] = []
  let open = () => {}
  Object.assign(shown.page, {
    postMessage: (_question: unknown, [port]: MessagePort[]) => {
      open = () => {
        steps.push('opens')
        port!.postMessage({ isTaken: true })
      }
      // An awake page answers at once, which ends the wait before `focus`. The other two let the
      // wait time out.
      if (state === 'awake') open()
    },
    focus: async () => {
      steps.push('front')
      if (state === 'asleep') open()
    },
    // The new length that `push` returns counts as a successful navigation, so `openWindow`, which
    // the stub lacks, isn't called.
    navigate: async (address: string) => steps.push(address),
  })
  await openNotification({ data: '/thread/a' })
  expect(steps).toEqual(expected)
})
