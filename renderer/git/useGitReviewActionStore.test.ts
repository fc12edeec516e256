/*
 * Checks what the review store restores when its module is loaded a second time with the same
 * session storage.
 */
import { expect, it, vi } from 'vitest'
import { createTestWebStorage } from '../state/testWebStorage.ts'

it('keeps typed text after a reload, and forgets which Git action was running', async () => {
  vi.stubGlobal('sessionStorage', createTestWebStorage())
  const load = () => import('./useGitReviewActionStore.ts')
  const before = await load()
  before.useGitReviewActionStore.getState().patch('bakery', { commitMessage: 'Half a', prTitle: 'Rye' })
  before.useGitReviewActionStore.getState().beginActionPhase('bakery', 'committing')
  // Makes the next import run the module again with a new store, so the texts can only come from
  // storage.
  vi.resetModules()
  const { DEFAULT_GIT_REVIEW_PANEL_STATE, getGitReviewPanelState } = await load()
  expect(getGitReviewPanelState('bakery')).toEqual({
    ...DEFAULT_GIT_REVIEW_PANEL_STATE,
    commitMessage: 'Half a',
    prTitle: 'Rye',
  })
})
