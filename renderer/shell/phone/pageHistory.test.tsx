/*
 * Tests the phone's back gesture against a simulated browser history, with real components and
 * stores. Small components stand in for a dialog, a page with a form and a device that turns, and
 * each uses the history hook under test. The tests open something, go back, and compare the depth
 * of the history with what is on screen. Depths are mostly polled, because the hook writes its
 * entries only after the stores have changed.
 */
import { useState } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { AskedConfirmation } from '../../frame/controls/AskedConfirmation.tsx'
import { useConfirmBeforeLeaving } from '../../frame/controls/leavePage.ts'
import { Modal } from '../../frame/controls/Modal.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { homeView } from '../../state/view/workspaceView.ts'
import { useMobilePageHistory } from './pageHistory.ts'

/**
 * Simulates a phone's browser. If a page adds a history entry after a step back, before the user has touched
 * the page, the next step back skips all of the page's entries and leaves the app.
 */
function phoneBrowser() {
  let entries: unknown[] = [null]
  let at = 0
  let isTouched = true
  let skipsPage = false
  // Moves first and then fires the event, because listeners read the state of the entry they have
  // arrived at.
  const stepTo = (index: number) => {
    at = index
    window.dispatchEvent(new PopStateEvent('popstate'))
  }
  // The hook hears this event earlier, in the capture phase, but delays its new entries with a
  // timeout, so the page counts as touched by then.
  window.addEventListener('pointerup', () => {
    isTouched = true
    skipsPage = false
  })
  vi.stubGlobal('history', {
    get state() {
      return entries[at]
    },
    replaceState: (state: unknown) => void (entries[at] = state),
    pushState(state: unknown) {
      // Drops the entries ahead, as browsers do: pushing at index 0 of three entries leaves two.
      entries = [...entries.slice(0, at + 1), state]
      at += 1
      // Stays set until the next touch, so a single early entry is enough to make the next step
      // back fail.
      skipsPage ||= !isTouched
    },
    // Steps later, like a real browser. A target outside the list fires no event, while the
    // initial null still counts as an entry.
    go: (by: number) => setTimeout(() => entries[at + by] !== undefined && stepTo(at + by)),
  })
  return {
    depth: () => at,
    goBack() {
      if (at === 0 || skipsPage) throw new Error('The product was left.')
      // Must come before the step, because listeners run during it and may push at once.
      isTouched = false
      stepTo(at - 1)
    },
  }
}

beforeEach(async () => {
  // All test files of a run share the browser's storage, so the store loads the view that another test has
  // left. Wait until that has happened, because it would replace this test's view.
  await expect.poll(useAppStore.persist.hasHydrated).toBe(true)
  useAppStore.setState({ view: homeView })
})
afterEach(() => void vi.unstubAllGlobals())

/**
 * A dialog that counts as edited once its prompt has text. The confirmation is rendered beside it,
 * so that the question can appear.
 */
function Schedules() {
  useMobilePageHistory(true)
  const [isOpen, setOpen] = useState(false)
  const [prompt, setPrompt] = useState('')
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        New schedule
      </button>
      <Modal isOpen={isOpen} isEdited={prompt !== ''} onOpenChange={setOpen} title="Schedule">
        <TextField label="Prompt" value={prompt} onChange={setPrompt} />
      </Modal>
      <AskedConfirmation />
    </>
  )
}

it('asks before it discards typed text when the user goes back, and stays in the app meanwhile', async () => {
  const browser = phoneBrowser()
  await render(<Schedules />)
  const dialog = page.getByRole('dialog', { name: 'Schedule' })
  const question = page.getByRole('alertdialog')
  await page.getByRole('button', { name: 'New schedule' }).click()
  await expect.poll(browser.depth).toBe(1)
  // Nothing has been typed yet, so going back closes the dialog without a question.
  browser.goBack()
  await expect.element(dialog).not.toBeInTheDocument()
  expect(browser.depth()).toBe(0)

  await page.getByRole('button', { name: 'New schedule' }).click()
  await page.getByRole('textbox', { name: 'Prompt' }).fill('Check the links')
  await expect.poll(browser.depth).toBe(1)
  // The first step back asks, the second closes the question, and the dialog survives both. Each
  // time the depth must return from 0 to 1 by stepping forward to the entry just left. Pushing a
  // new one would make the next step throw. Several rounds show that this can be repeated.
  for (let round = 0; round < 3; round += 1) {
    browser.goBack()
    await expect.element(question).toBeVisible()
    await expect.poll(browser.depth).toBe(1)
    browser.goBack()
    await expect.element(question).not.toBeInTheDocument()
    await expect.poll(browser.depth).toBe(1)
  }
  await expect.element(page.getByRole('textbox', { name: 'Prompt' })).toHaveValue('Check the links')

  browser.goBack()
  await page.getByRole('button', { name: 'Discard' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  // With the dialog gone, its entry is no longer needed, and the hook steps back from it by
  // itself.
  await expect.poll(browser.depth).toBe(0)
})

/**
 * Holds unsaved text in a page and not in a dialog, so going back must ask through the page's own
 * guard.
 */
function Actions() {
  const [name, setName] = useState('')
  useConfirmBeforeLeaving(name !== '')
  return <TextField label="Name" value={name} onChange={setName} />
}

function SettingsPage() {
  useMobilePageHistory(true)
  const isOpen = usePanelStore(({ mobileUtilityPage }) => mobileUtilityPage === 'settings')
  return (
    <>
      <button type="button" onClick={() => usePanelStore.setState({ mobileUtilityPage: 'settings' })}>
        Settings
      </button>
      {isOpen && <Actions />}
      <AskedConfirmation />
    </>
  )
}

it('asks before it discards an unfinished form when the user goes back', async () => {
  const browser = phoneBrowser()
  await render(<SettingsPage />)
  const name = page.getByRole('textbox', { name: 'Name' })
  await page.getByRole('button', { name: 'Settings' }).click()
  await name.fill('Check the links')
  await expect.poll(browser.depth).toBe(1)
  // The settings page must stay open while the question is shown, and Cancel must leave both its
  // text and its history entry in place.
  browser.goBack()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(name).toHaveValue('Check the links')
  await expect.poll(browser.depth).toBe(1)

  browser.goBack()
  await page.getByRole('button', { name: 'Discard' }).click()
  await expect.element(name).not.toBeInTheDocument()
  await expect.poll(browser.depth).toBe(0)
})

function Turned({ isSideways }: { isSideways: boolean }) {
  // Sideways, the window counts as a tablet, so the hook stays connected but no longer records
  // screens.
  useMobilePageHistory(!isSideways, true)
  return (
    <button type="button" onClick={() => useAppStore.setState({ view: { kind: 'schedules' } })}>
      Schedules
    </button>
  )
}

it('keeps the page history while a phone is held sideways', async () => {
  const browser = phoneBrowser()
  const { rerender } = await render(<Turned isSideways={false} />)
  await page.getByRole('button').click()
  await expect.poll(browser.depth).toBe(1)
  // Watches the simulated history from here on, because turning there and back must not step
  // through it.
  const step = vi.spyOn(history, 'go')
  await rerender(<Turned isSideways />)
  await rerender(<Turned isSideways={false} />)
  expect(step).not.toHaveBeenCalled()
  browser.goBack()
  // Needs no polling, because the simulated step runs its listeners before it returns.
  expect(useAppStore.getState().view).toEqual(homeView)
})
