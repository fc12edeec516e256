import { expect, it } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { createChatFollowController } from './chatFollowController.ts'
import { keepReadingPlace } from './readingPlaces.ts'
import type { ChatScrollLink } from './useChatScroll.ts'
import { useReadingPlace } from './useReadingPlace.ts'

it.each([
  ['goes back to where the user read', undefined, true],
  ['stays at the end where the user writes meanwhile', 'keydown', false],
])('%s, once the history is there', async (_name, deed, isReturning) => {
  keepReadingPlace('a', { itemId: 'further up', top: 0 })
  const given = {
    threadId: 'a',
    entries: [],
    link: { scroller: null, isSettled: true } as unknown as ChatScrollLink,
    follow: createChatFollowController(),
    scrollToIndex: () => undefined,
  }
  const { result, rerender } = await renderHook((hasHistory?: boolean) =>
    useReadingPlace({ ...given, isHistoryAwaited: !hasHistory }),
  )
  expect(result.current).toBe(false)
  if (deed) dispatchEvent(new Event(deed))
  await rerender(true)
  expect(result.current).toBe(isReturning)
})
