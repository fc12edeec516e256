/*
 * Runs `useViewHistory` in a real browser with a small component that also holds a dialog. The
 * tests change views through the app store, move with the browser's own history, and then compare
 * the view in the store with the expected one. Steps in the history take effect later, so each is
 * followed by polling.
 */
import { useState } from 'react'
import { beforeEach, expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Modal } from '../../frame/controls/Modal.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { homeView } from '../../state/view/workspaceView.ts'
import { testThread } from '../../state/app/testStore.ts'
import { useViewHistory } from './useViewHistory.ts'

beforeEach(async () => {
  // All test files of a run share the browser's storage, so the store loads the view that another test has
  // left. Wait until that has happened, because it would replace this test's view.
  await expect.poll(useAppStore.persist.hasHydrated).toBe(true)
  useAppStore.setState({ view: homeView, threads: ['a', 'b', 'c'].map((id) => testThread(id)) })
})

function Window() {
  useViewHistory()
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Rename
      </button>
      <Modal isOpen={isOpen} onOpenChange={setOpen} title="Rename thread">
        New name
      </Modal>
    </>
  )
}

/**
 * Reduces a view to a short text: two panes side by side read as `a,b`, any view other than a
 * thread as its kind.
 */
const shown = () => {
  const { view } = useAppStore.getState()
  return view.kind === 'thread' ? view.panes.join() : view.kind
}

it('goes back and forward through views, and skips deleted threads and sent drafts', async () => {
  await render(<Window />)
  const { openThread, openDraft, openThreadSideBySide, openSchedules } = useAppStore.getState()
  openThread('a')
  openThreadSideBySide('b')
  openSchedules()
  openDraft('project')
  openThread('c')
  const seen: string[] = []
  // Five views were opened after home, but `c` replaced the draft's entry, so four steps lead back
  // to home. Each step must have arrived before the next, or `before` would hold an outdated view.
  for (let step = 0; step < 4; step += 1) {
    const before = shown()
    history.back()
    await expect.poll(shown).not.toBe(before)
    seen.push(shown())
  }
  expect(seen).toEqual(['schedules', 'a,b', 'a', 'home'])

  useAppStore.setState(({ threads }) => ({ threads: threads.filter(({ id }) => id !== 'a') }))
  // Two steps forward from home lead to the entry of `a,b`. With `a` deleted, only `b` is left of
  // it.
  history.go(2)
  await expect.poll(shown).toBe('b')
})

it('closes an open dialog before going back to the previous view', async () => {
  await render(<Window />)
  useAppStore.getState().openThread('a')
  useAppStore.getState().openThread('b')
  await page.getByRole('button', { name: 'Rename' }).click()
  const dialog = page.getByRole('dialog', { name: 'Rename thread' })
  await expect.element(dialog).toBeInTheDocument()
  // This step only closes the dialog, and the hook returns the browser to the entry of `b`. The
  // next step back can therefore still reach `a`.
  history.back()
  await expect.element(dialog).not.toBeInTheDocument()
  expect(shown()).toBe('b')
  history.back()
  await expect.poll(shown).toBe('a')
})
