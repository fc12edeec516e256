/*
 * Checks that a busy viewer later gets only the newest picture, using a fake page that hands
 * frames to the listener of `streamPage` and counts the unacknowledged ones.
 */
import { expect, it, vi } from 'vitest'
import type { PageTarget } from './pageBrowser.ts'
import { streamPage } from './pageStream.ts'

/** Imitates the browser, which draws nothing while two pictures wait to be acknowledged. */
function startPage() {
  let unacknowledged = 0
  let show = (_frame: object): void => undefined
  const page = {
    on: (_event: string, listener: typeof show) => void (show = listener),
    async send(method: string) {
      if (method === 'Page.screencastFrameAck') unacknowledged -= 1
    },
  } as unknown as PageTarget
  const change = (data: string) => {
    if (unacknowledged === 2) return
    unacknowledged += 1
    show({ data, metadata: {}, sessionId: 1 })
  }
  return { page, change }
}

it('sends a slow viewer only the newest picture of a page that changes fast', async () => {
  const { page, change } = startPage()
  const shown: string[] = []
  let isBusy = true
  streamPage(page).add({ isBusy: () => isBusy, take: ({ data }) => void shown.push(data) })
  for (const name of ['first', 'second']) change(name)
  isBusy = false
  await vi.waitFor(() => expect(shown).toEqual(['second']))
  isBusy = true
  // These two only get through because delivering 'second' acknowledged both earlier pictures.
  // Otherwise, `change` would still count two and drop them.
  for (const name of ['third', 'fourth']) change(name)
  isBusy = false
  await vi.waitFor(() => expect(shown).toEqual(['second', 'fourth']))
  change('last')
  // Needs no waiting: a viewer that isn't busy gets the picture within the call of `change`.
  expect(shown.at(-1)).toBe('last')
})
