/*
 * Tests in a real browser how a thread's errors are dismissed and how a message that wasn't
 * delivered can be recovered. The first test drives the dock state hook through changes in the
 * store, and the second clicks through the rendered error panel and its notice.
 */
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render, renderHook } from 'vitest-browser-react'
import '../../theme/theme.css'
import { ERROR_DETAILS_SEPARATOR, WRITTEN_BEFORE } from '../../contracts/wire/names.ts'
import { ToastRegion } from '../../frame/toast/ToastRegion.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { showChat } from '../../threads/actions/testActions.ts'
import { useThreadDockState } from '../pane/useThreadDockState.ts'
import { ErrorDocks } from './ErrorDock.tsx'

it('keeps a dismissed error hidden until the thread fails again, even if the host corrects the time of the error', async () => {
  const failed = { status: 'error', errorMessage: 'No flour.' } as const
  showChat({ ...failed, lastTurnEndedAt: '2026-01-01T08:00:00.000Z' })
  const { result, act } = await renderHook(() => useThreadDockState('t1'))
  const errors = () => result.current.errorDockStates.map(({ message }) => message)
  expect(errors()).toEqual(['No flour.'])
  await act(() => result.current.onDismissError(result.current.errorDockStates[0]!.sourceItemId))
  // The same failure now has a time two seconds earlier, so the time alone must not make it a new
  // error.
  await act(() => showChat({ ...failed, lastTurnEndedAt: '2026-01-01T07:59:58.000Z' }))
  expect(errors()).toEqual([])
  // Working again ends the dismissed failure. The next one has the same text but must be shown.
  await act(() => showChat({ status: 'working' }))
  await act(() => showChat(failed))
  expect(errors()).toEqual(['No flour.'])
})

it.each(['at once', 'after its error was dismissed'])(
  '%s, offers to restore a message that no agent received',
  async (when) => {
    showChat()
    // The message to restore follows the separator and the marker. Its blank line must survive.
    // The case name is also the thread id, so each case has a draft of its own in the shared
    // store.
    const message = `It ended ${when}.${ERROR_DETAILS_SEPARATOR}${WRITTEN_BEFORE}Ask why\n\nthe hook has failed`
    await render(
      <>
        <ErrorDocks threadId={when} errors={[{ sourceItemId: 'e', message }]} onDismiss={() => {}} />
        <ToastRegion />
      </>,
    )
    if (when !== 'at once') {
      await page.getByRole('button', { name: 'Dismiss the error' }).click()
      // The text is shown twice, in the panel above the composer and in the notice.
      await expect.poll(() => page.getByText(`It ended ${when}.`).elements().length).toBe(2)
    }
    // A locator that matches several buttons can't be clicked, so `last()` narrows it to one.
    await page.getByRole('button', { name: 'Add to prompt' }).last().click()
    expect(useAppStore.getState().threadDraftContents[when]?.segments).toMatchObject([
      { content: 'Ask why\n\nthe hook has failed' },
    ])
  },
)
