/*
 * Turns a phone sideways and back by calling widenPage and narrowPage on the real panel store.
 * Each case checks the panel fields in the wide window and again once it is narrow.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import type { PanelState } from '../../state/panels/panelState.ts'
import { narrowPage, widenPage } from './turnedPage.ts'

const initial = usePanelStore.getState()
// The workspace case needs this context: without it, the page would count as closed in the wide
// window and not come back.
beforeEach(() => usePanelStore.setState({ ...initial, gitReviewContext: { projectId: 'bakery' } }))
afterEach(() => usePanelStore.setState(initial))

const panels = () => usePanelStore.getState()

// Each row holds the page, the fields it is opened with and the fields expected in the wide
// window.
it.each<[string, Partial<PanelState>, Partial<PanelState>]>([
  ['workspace', {}, { gitReviewContext: { projectId: 'bakery' } }],
  ['settings', { settingsSection: 'git' }, { settingsOpen: true, settingsSection: 'git' }],
  ['projectSettings', { projectSettingsId: 'bakery' }, { projectSettingsId: 'bakery' }],
  ['githubActions', { githubActionsContext: { runId: '7' } }, { githubActionsContext: { runId: '7' } }],
  [
    'subagent',
    {
      subAgentPanelOpen: true,
      subAgentPanelContext: { threadId: 't', parentItemId: 'i', projectLocation: null },
    },
    { subAgentPanelOpen: true, rightPanelTab: 'subagent' },
  ],
  ['notes', {}, { notesPanelOpen: true }],
])('keeps the %s open while a phone is turned', (mobileUtilityPage, open, wide) => {
  usePanelStore.setState({ ...open, mobileUtilityPage })
  widenPage()
  expect(panels()).toMatchObject({ ...wide, mobileUtilityPage: null })
  narrowPage()
  expect(panels()).toMatchObject({ ...open, mobileUtilityPage, settingsOpen: false })
})

// Settings count as open by `settingsOpen`, so closing them makes narrowPage drop the remembered
// page.
it("doesn't reopen a page that was closed while the phone was held sideways", () => {
  usePanelStore.setState({ mobileUtilityPage: 'settings' })
  widenPage()
  panels().closeSettings()
  narrowPage()
  expect(panels().mobileUtilityPage).toBeNull()
})
