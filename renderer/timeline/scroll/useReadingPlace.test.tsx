/*
 * Checks in a real browser that a stored reading place is found again when a conversation opens.
 * The first test covers the decision whether to return at all, without a scroller. The second lays
 * out real text, leaves the conversation, opens it again at another width and compares how far
 * into a paragraph the view starts. Both use stubs for the link, so only the members that the hook
 * touches exist.
 */
import { expect, it, onTestFinished } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { TimelineEntry } from '../../state/conversation/projection/timelineEntries.ts'
import { createChatFollowController } from './chatFollowController.ts'
import { keepReadingPlace } from './readingPlaces.ts'
import type { ChatScrollLink } from './useChatScroll.ts'
import { useReadingPlace } from './useReadingPlace.ts'

it.each([
  ['returns to where the user was reading', undefined, true],
  ['stays at the end if the user is already writing', 'keydown', false],
])('once the history is loaded, the conversation %s', async (_name, deed, isReturning) => {
  // The place must be stored before the hook first renders, because the hook reads it only in its
  // state initializer.
  keepReadingPlace('a', { itemId: 'further up', top: 0 })
  const given = {
    threadId: 'a',
    entries: [],
    link: { scroller: null, isSettled: true } as unknown as ChatScrollLink,
    follow: createChatFollowController(),
    scrollToIndex: () => undefined,
  }
  // The first render gets no argument, so the history is still awaited. `rerender(true)` then
  // makes it available.
  const { result, rerender } = await renderHook((hasHistory?: boolean) =>
    useReadingPlace({ ...given, isHistoryAwaited: !hasHistory }),
  )
  // The entries are empty and the history is awaited, so the end stays visible.
  expect(result.current).toBe(false)
  if (deed) dispatchEvent(new Event(deed))
  await rerender(true)
  // Without a scroller nothing scrolls, so the result stays true if the place is still wanted.
  expect(result.current).toBe(isReturning)
})

it('returns to the same line of a long answer, even if the pane has become narrower', async () => {
  const scroller = document.createElement('div')
  const row = document.createElement('div')
  row.dataset.chatVirtualRow = ''
  row.dataset.itemId = 'answer'
  row.innerHTML = Array.from({ length: 60 }, () => `<p>${'A line of a long answer. '.repeat(20)}</p>`).join(
    '',
  )
  scroller.append(row)
  scroller.style.cssText = 'height: 200px; width: 900px; overflow: auto'
  document.body.append(scroller)
  onTestFinished(() => scroller.remove())
  // This paragraph is far down the row, so the stored place has to name a block inside the row and
  // not just the row.
  const paragraph = row.children[40]!
  // Returns the share of the paragraph that is above the view. If 30 of 100 pixels are hidden,
  // this is 0.3, which can be compared between widths.
  const read = () => {
    const { top, height } = paragraph.getBoundingClientRect()
    return (scroller.getBoundingClientRect().top - top) / height
  }
  // `isAwayFromEnd` must be true, or the hook would store no place when it unmounts.
  const scroll = { isAwayFromEnd: true, leaveTheEnd() {}, noteProgrammaticScroll() {} }
  const open = () =>
    renderHook(() =>
      useReadingPlace({
        threadId: 'long',
        entries: [{ kind: 'item', id: 'answer' }] as unknown as TimelineEntry[],
        link: { scroller, isSettled: true, scroll } as unknown as ChatScrollLink,
        follow: createChatFollowController(),
        scrollToIndex: () => undefined,
        isHistoryAwaited: false,
      }),
    )
  const before = await open()
  scroller.scrollTop += paragraph.getBoundingClientRect().top - scroller.getBoundingClientRect().top + 30
  const place = read()
  expect(place).toBeGreaterThan(0)
  await before.unmount()
  scroller.style.width = '400px'
  // Starts at the top again, so that only the hook can bring the paragraph back.
  scroller.scrollTop = 0
  const { result } = await open()
  await expect.poll(() => result.current).toBe(false)
  expect(read()).toBeCloseTo(place, 1)

  // The line that the user was reading must also stay in place when a panel opens beside the pane.
  scroller.style.width = '250px'
  await expect.poll(read).toBeCloseTo(place, 1)
})
