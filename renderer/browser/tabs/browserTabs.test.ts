/*
 * Tests how the tabs store combines the user's own edits with reports from the host, which can
 * arrive late. An edit takes effect at once, is then dispatched, and is finally settled with the
 * host's success or failure. The tests play the host by calling setState with whole reports, and
 * compare the result as a short string.
 */
import { beforeEach, expect, it } from 'vitest'
import type { BrowserState } from '../../contracts/records/hosts/browser.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { applyBrowserEvent } from '../useBrowserSync.ts'
import { beginBrowserTabEdit, useBrowserTabsStore } from './useBrowserTabsStore.ts'

/**
 * Builds a host report from ids separated by spaces, so 'a b c' with 'b' means three tabs with the
 * second active.
 */
const report = (ids: string, activeTabId: string): BrowserState => ({
  tabs: ids.split(' ').map((tabId) => ({
    tabId,
    url: '',
    title: tabId,
    loading: false,
    canGoBack: false,
    canGoForward: false,
  })),
  activeTabId,
})
const browser = () => useBrowserTabsStore.getState()
/** Returns the ids of the open tabs, with the active one in brackets. */
const shown = () =>
  browser()
    .tabs.map(({ tabId }) => (tabId === browser().activeTabId ? `[${tabId}]` : tabId))
    .join(' ')

beforeEach(() => {
  // The store is shared by all tests in this module, so the owner is reset to drop edits left over
  // from the previous one.
  browser().resetOwner()
  browser().setState(report('a b c', 'b'))
})

it('closes a tab at once, and ignores outdated reports that still list it', () => {
  const edit = beginBrowserTabEdit({ kind: 'close', tabId: 'b' })
  // Closing the active tab selects its right neighbor, even before the edit is dispatched.
  expect(shown()).toBe('a [c]')
  edit.dispatch()
  browser().setState(report('a b c', 'b'))
  expect(shown()).toBe('a [c]')
  edit.settle(true)
  browser().setState(report('a c', 'c'))
  // The host has already confirmed that the tab was closed. If it now reports a tab with this id, that is a
  // new one.
  browser().setState(report('a b c', 'b'))
  expect(shown()).toBe('a [b] c')
})

it("shows a tab again if the host didn't close it", () => {
  const edit = beginBrowserTabEdit({ kind: 'close', tabId: 'b' })
  edit.dispatch()
  edit.settle(false)
  expect(shown()).toBe('a [b] c')
})

it('keeps the tab that the user selected until the host has switched to it', () => {
  const token = browser().beginActivation('c')
  // This report still names another tab as active, but the user's choice has priority.
  browser().setState(report('a b c', 'a'))
  expect(shown()).toBe('a b [c]')
  browser().markActivationDispatched(token)
  browser().setState(report('a b c', 'c'))
  // The previous report confirmed the switch to "c", so the host may now change the active tab
  // again.
  browser().setState(report('a b c', 'a'))
  expect(shown()).toBe('[a] b c')
})

it("returns to the former tab if the host doesn't select the new one", () => {
  browser().beginActivation('a')
  const token = browser().beginActivation('c')
  // Falls back to "b", which the host last reported, and not to "a", whose activation was replaced
  // before it was confirmed.
  browser().settleActivation(token, false)
  expect(shown()).toBe('a [b] c')
})

it('sends an action only to the browser that it was meant for', () => {
  const edit = beginBrowserTabEdit({ kind: 'close', tabId: 'b' })
  browser().resetOwner()
  browser().setState(report('a b', 'b'))
  // The edit belongs to the owner before the reset, so it's refused, and the new owner's tab with
  // the same id stays open.
  expect(edit.dispatch()).toBe(false)
  expect(shown()).toBe('a [b]')
})

it('closes the panel when the user closes the last tab', () => {
  browser().setState(report('a', 'a'))
  usePanelStore.getState().openBrowserPanel()
  // The close must be dispatched before the empty report arrives, since this test covers a last
  // tab closed by the user.
  beginBrowserTabEdit({ kind: 'close', tabId: 'a' }).dispatch()
  applyBrowserEvent({ type: 'state', state: { tabs: [], activeTabId: null } })
  expect(usePanelStore.getState().browserPanelOpen).toBe(false)
})
