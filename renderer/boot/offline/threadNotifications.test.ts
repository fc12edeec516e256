import { expect, it, vi } from 'vitest'

const shown = vi.hoisted(() => {
  const open = new Set<string>()
  const all: string[] = []
  const registration = {
    endpoint: '',
    pushManager: { getSubscription: async () => ({ endpoint: registration.endpoint }) },
    showNotification: async (title: string) => void (open.add(title), all.push(title)),
    getNotifications: async () => [...open].map((title) => ({ close: () => open.delete(title) })),
  }
  const page = { visibilityState: 'visible' }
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
const { showThreadNotification } = await import('./threadNotifications.ts')

const news = JSON.stringify({ title: 'Bake rolls', body: 'Done', threadId: 'a', url: '/thread/a' })

it.each([
  ['shows what no page can tell', 'hidden', 'https://web.push.apple.com/a', ['Bake rolls'], ['Bake rolls']],
  ['leaves the rest to the page', 'visible', 'https://fcm.googleapis.com/a', [], []],
  [
    "leaves Apple's service no message without an answer",
    'visible',
    'https://web.push.apple.com/a',
    ['Quorvane'],
    [],
  ],
])('%s', async (_name, visibilityState, endpoint, all, open) => {
  shown.open.clear()
  shown.all.length = 0
  shown.page.visibilityState = visibilityState
  shown.registration.endpoint = endpoint
  await showThreadNotification(news)
  expect([shown.all, [...shown.open]]).toEqual([all, open])
})
