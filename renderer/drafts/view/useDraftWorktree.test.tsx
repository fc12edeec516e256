/*
 * Renders the hook in a browser with a stubbed agent choice and checks the mode, branch and
 * request fields it derives from the draft's text, its stored choices and the git status. The app
 * stores and localStorage are shared by the tests, so each one uses its own project id. Most tests
 * write text before mounting, because the hook's layout effect resets the choices of an empty
 * draft. Another tab is imitated by changing localStorage while the choices in this tab's memory
 * are forgotten or left stale, then mounting the hook or calling reloadProjectDraft.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { useAppStore } from '../../state/app/store.ts'
import { ComposerDraftStore } from '../../state/drafts/composerDraftStore.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import {
  reloadProjectDraft,
  draftChoices,
  forgetDraftChoices,
  setDraftChoices,
} from '../../threads/submissions/draftChoices.ts'
import { restoreLaunchChoices } from '../../threads/submissions/restoreLostLaunch.ts'
import { useDraftWorktree } from './useDraftWorktree.ts'

it('a restored prompt still gets a new worktree, even if new threads now use none by default', async () => {
  const project = { id: 'p1', location: { kind: 'posix', path: '/p' } }
  const content = { segments: [{ kind: 'text' as const, content: 'Bake' }], attachments: [] }
  useAppStore.setState({ draftContents: { p1: content } })
  const configuration = { worktreeBranch: 'cake', worktreeIsNewBranch: true, worktreeBaseBranch: 'main' }
  restoreLaunchChoices({
    content: { intent: 'launch', configuration, checkpoint: { ownerId: 'p1' } },
  } as never)
  const choice = { worktreeMode: 'none', changeWorktreeMode: vi.fn<() => void>() }
  const { result, act } = await renderHook(() =>
    useDraftWorktree({ project } as never, choice as never, false),
  )
  // The stub says 'none', and only a selection marked isOfLaunch overrides that, so this mode
  // shows that the mark was restored. The branch is the base 'main', not the new branch 'cake'.
  expect(result.current).toMatchObject({ mode: 'new', branch: 'main' })
  // The new selection carries no isOfLaunch, so choose must copy it from the previous one.
  // Otherwise the mode would fall back to 'none'.
  await act(() => result.current.choose({ isWorktree: true, baseBranch: 'next' }))
  expect(result.current).toMatchObject({ mode: 'new', branch: 'next' })
  // This clears the whole selection, including isOfLaunch, so the stub's 'none' applies again.
  await act(() => result.current.changeMode('none'))
  expect(result.current.mode).toBe('none')
})

it('remembers the choice to transfer uncommitted changes until the text of the draft is deleted', async () => {
  // The unstaged file matters: without uncommitted changes, 'new-with-changes' is reduced to
  // 'new'.
  const status = { isRepo: true, branch: 'main', staged: [], unstaged: [{ path: 'a' }] }
  useGitStatusStore.setState({ statuses: { p2: status as never } })
  const project = { id: 'p2', location: { kind: 'posix', path: '/p' } }
  const content = { segments: [{ kind: 'text' as const, content: 'Bake' }], attachments: [] }
  useAppStore.setState({ draftContents: { p2: content } })
  const choice = { worktreeMode: 'new', changeWorktreeMode: () => undefined }
  const show = () => renderHook(() => useDraftWorktree({ project } as never, choice as never, false))
  const { result, act, unmount } = await show()
  await act(() => result.current.changeMode('new-with-changes'))
  // Setting another field must leave the stored movesChanges in place.
  setDraftChoices('p2', { tools: { browserMcp: false } })
  await unmount()
  const again = await show()
  expect(again.result.current.requestFields()).toMatchObject({ worktreeTransferUncommitted: true })
  await again.unmount()
  useAppStore.getState().clearDraftContent('p2')
  expect((await show()).result.current.mode).toBe('new')
  // The mount above found no text, so it reset the tools too. toEqual ignores keys whose value is
  // undefined.
  expect(draftChoices('p2')).toEqual({})
})

it('keeps the chosen worktree of a draft in a new tab, and forgets it when the text is deleted', async () => {
  const project = { id: 'p3', location: { kind: 'posix', path: '/p' } }
  const content = { segments: [{ kind: 'text' as const, content: 'Bake' }], attachments: [] }
  const choice = { worktreeMode: 'none', changeWorktreeMode: () => undefined }
  const showInNewTab = () => {
    // Copies the entries and writes them back below, so that storage keeps the choices while
    // memory loses them.
    const left = Object.entries<string>(localStorage)
    forgetDraftChoices('p3')
    for (const [key, value] of left) localStorage.setItem(key, value)
    return renderHook(() => useDraftWorktree({ project } as never, choice as never, false))
  }
  useAppStore.setState({ draftContents: { p3: content } })
  setDraftChoices('p3', { worktree: { isWorktree: true, worktreePath: '/cake', branch: 'cake' } })
  const { result, unmount } = await showInNewTab()
  expect(result.current.requestFields()).toMatchObject({ existingWorktreePath: '/cake' })
  await unmount()
  useAppStore.getState().clearDraftContent('p3')
  // Mounts once without text, so that the effect clears the choices.
  await (await showInNewTab()).unmount()
  // With text again, the next mount doesn't reset anything itself, so a selection left in storage
  // would show up.
  useAppStore.setState({ draftContents: { p3: content } })
  expect((await showInNewTab()).result.current.existing).toBeUndefined()
})

it('adopts the worktree that another tab chose for the same draft, until that tab sends the draft', async () => {
  const project = { id: 'p4', location: { kind: 'posix', path: '/p' } }
  const choice = { worktreeMode: 'none', changeWorktreeMode: () => undefined }
  const other = new ComposerDraftStore({
    storage: localStorage,
    database: () => null,
    newId: () => crypto.randomUUID(),
    onSaveFailure: () => undefined,
  })
  const send = () => {
    other.remove('project', 'p4')
    other.flush()
  }
  // Also removes the draft from localStorage if an assertion fails.
  onTestFinished(send)
  useAppStore.getState().catchUpDraftContent('project', 'p4')
  const write = (content: string) => {
    other.save('project', 'p4', { segments: [{ kind: 'text', content }], attachments: [] })
    other.flush()
  }
  const chooseThere = () => {
    setDraftChoices('p4', { worktree: { isWorktree: true, worktreePath: '/cake', branch: 'cake' } })
    const left = Object.entries<string>(localStorage)
    forgetDraftChoices('p4')
    for (const [key, value] of left) localStorage.setItem(key, value)
  }
  chooseThere()
  write('Bake')

  const { result, act } = await renderHook(() =>
    useDraftWorktree({ project } as never, choice as never, false),
  )
  expect(result.current.requestFields()).toMatchObject({ existingWorktreePath: '/cake' })
  // The other tab may select the worktree after it has written the text.
  await act(chooseThere)
  await act(() => reloadProjectDraft('p4'))
  expect(result.current.requestFields()).toMatchObject({ existingWorktreePath: '/cake' })
  // A selection in the other tab also replaces an earlier selection in this tab.
  for (const worktree of [{ isWorktree: true, worktreePath: '/pie' }, undefined]) {
    await act(() => result.current.choose({ isWorktree: true, worktreePath: '/tart' }))
    // Memory still holds '/tart' until the reload. In the second round, JSON drops the undefined
    // worktree and stores '{}', which must clear the selection as well.
    localStorage.setItem('quorvane-draft-choices:p4', JSON.stringify({ worktree }))
    await act(() => reloadProjectDraft('p4'))
    expect(result.current.existing).toEqual(worktree)
  }
  await act(() => result.current.choose(undefined))
  expect(localStorage.getItem('quorvane-draft-choices:p4')).toBe('{}')
  send()
  reloadProjectDraft('p4')
  expect(draftChoices('p4')).toEqual({})

  // The other tab may send the text and write the next one before this tab is notified.
  write('Bake')
  chooseThere()
  reloadProjectDraft('p4')
  expect(draftChoices('p4')).not.toEqual({})
  // There is no reload between sending and writing, so this tab goes from 'Bake' to 'Boil' without
  // ever seeing an empty draft.
  send()
  write('Boil')
  localStorage.removeItem('quorvane-draft-choices:p4')
  reloadProjectDraft('p4')
  expect(draftChoices('p4')).toEqual({})
})
