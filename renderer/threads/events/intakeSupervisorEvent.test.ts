/*
 * Checks how a message from a host is narrowed down, handed to callbacks and turned into store
 * state. The filter is tested as a plain function with a fixed set of followed threads, while the
 * handler tests call `intakeSupervisorEvent` and then look at both the callback and the store. The
 * last test covers Git summaries, which are merged into a status that the store already holds.
 * Since the tests share global stores, a test window is opened before each one and closed after
 * it.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { testThread } from '../../state/app/testStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { TestThreadHost } from '../testThreadHost.ts'
import { closeTestWindow, openTestWindow } from '../testWindow.ts'
import { applyRemoteGitSummaries } from './applyRemoteGitSummaries.ts'
import { filterRuntimeEventsForThreads } from './filterRuntimeEventsForThreads.ts'
import { intakeSupervisorEvent } from './intakeSupervisorEvent.ts'

beforeEach(() => openTestWindow(new TestThreadHost()))
afterEach(closeTestWindow)

const turnStarted = (threadId: string) => ({ type: 'turn.started', threadId })
const batch = (threadId: string) => ({ threadId, events: [turnStarted(threadId)] })

describe('a message of a paired host', () => {
  // Only `t1` counts as followed. An expected null means that nothing of the message is left,
  // whereas a mixed message is rebuilt: of the batches for `other` and `t1`, only the second
  // survives.
  it.each([
    [
      'events of threads that this window does not follow is ignored',
      { type: 'thread-runtime-events-multi', batches: [batch('other')] },
      null,
    ],
    [
      'events of several threads is reduced to those that this window follows',
      { type: 'thread-runtime-events-multi', batches: [batch('other'), batch('t1')] },
      { type: 'thread-runtime-events-multi', batches: [batch('t1')] },
    ],
    ['invalid events is ignored', { type: 'thread-runtime-events', threadId: 't1', events: [{}] }, null],
    [
      'the state of a thread that this window does not follow is ignored',
      { type: 'thread-state', threadId: 'other' },
      null,
    ],
    [
      'a voice event of a followed thread is passed on',
      { type: 'thread-voice', threadId: 't1', event: {} },
      { type: 'thread-voice', threadId: 't1', event: {} },
    ],
    ['an unknown type is ignored', { type: 'agent-detected' }, null],
    ['text instead of an object is ignored', 'hello', null],
  ])('with %s', (_what, message, expected) => {
    expect(filterRuntimeEventsForThreads(message, new Set(['t1']))).toEqual(expected)
  })

  it('is passed to the registered handlers', () => {
    const onForgeActivity = vi.fn()
    const onThreadExited = vi.fn()
    const notice = { type: 'remote-forge-activity', projectId: 'p1', action: 'push' }
    intakeSupervisorEvent(notice, { onForgeActivity })
    expect(onForgeActivity).toHaveBeenCalledWith(notice)
    // The handler gets the thread and the exit code without `type`. The store is read right after
    // the call, so the event must have been applied synchronously.
    intakeSupervisorEvent({ type: 'thread-exited', threadId: 't1', exitCode: 1 }, { onThreadExited })
    expect(onThreadExited).toHaveBeenCalledWith({ threadId: 't1', exitCode: 1 })
    expect(useAppStore.getState().threads[0]?.status).toBe('inactive')
  })
})

it("applies a host's git summaries, but keeps the known list of changed files", () => {
  const file = { path: 'a.ts', status: 'M', staged: false, insertions: 2, deletions: 1 }
  const held: GitStatusEntry = {
    detail: 'full',
    isRepo: true,
    branch: 'main',
    tracking: 'origin/main',
    hasRemote: true,
    remoteInfo: null,
    ahead: 0,
    behind: 0,
    totalInsertions: 2,
    totalDeletions: 1,
    staged: [],
    unstaged: [file],
  }
  // Both threads belong to the server `k` and differ in `remoteId`, through which a summary finds
  // its thread. Only `h1` is given the worktree `/tree`.
  useAppStore.setState({
    threads: [
      testThread('own', { remoteServerId: 'k', remoteId: 'h0' }),
      testThread('remote', { remoteServerId: 'k', remoteId: 'h1', worktreePath: '/tree' }),
    ],
  })
  useGitStatusStore.getState().setRemoteWorktreeSummary('/tree', held)
  const summary = { isRepo: true, branch: 'main', ahead: 1, behind: 0, totalInsertions: 2, totalDeletions: 1 }
  // A function, so that each expectation reads the store anew and not a status from before the
  // update.
  const status = () => useGitStatusStore.getState().worktreeStatuses['/tree']

  applyRemoteGitSummaries('k', { h0: { ...summary, branch: 'own' }, h1: summary, unknown: summary })
  // The totals are still 2 and 1, so the full file list remains valid and only `ahead` changes.
  // The summaries for `h0` and `unknown` must leave this worktree alone.
  expect(status()).toEqual({ ...held, ahead: 1 })
  // Now 5 insertions contradict the held 2. The status drops to `summary`, but the old file list
  // stays until a full one replaces it.
  applyRemoteGitSummaries('k', { h1: { ...summary, totalInsertions: 5 } })
  expect(status()).toMatchObject({ detail: 'summary', totalInsertions: 5, unstaged: [file] })

  useGitStatusStore.getState().setWorktreeStatus('/tree', { ...held, isRepo: false, isFolderGone: true })
  // A summary without a repository doesn't disprove that the folder is gone, so the flag stays.
  // The next one reports a repository, which clears it.
  applyRemoteGitSummaries('k', { h1: { ...summary, isRepo: false } })
  expect(status()).toMatchObject({ isFolderGone: true })
  applyRemoteGitSummaries('k', { h1: summary })
  expect(status()).not.toHaveProperty('isFolderGone')
})
