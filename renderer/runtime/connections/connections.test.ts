/*
 * Checks how a window keeps its place in a paired host's events and tells stale reads from valid
 * ones. The connection functions and a bare tracker are driven directly, and a mock `send` takes
 * the place of the socket for watched threads. The state behind the key `mac` lives in modules, so
 * that host is disposed after each test. Its resume position then starts over, while its
 * connection generation keeps rising.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { useDroppedRuntimeInterestsStore } from '../droppedRuntimeInterests.ts'
import { isRendererRuntimeInterestWireCovered, retainRendererEventInterest } from '../interests.ts'
import { remoteThreadId } from '../values/remoteIds.ts'
import { disposeConnectedHost } from './connectedHost.ts'
import { connectionGeneration } from './connectionGeneration.ts'
import {
  adoptSnapshotSequence,
  bumpConnectionSequence,
  connectionResumePoint,
  connectionSequenceGeneration,
  pairedHistoryResumeAuthority,
  pairedHostSession,
  restartConnectionSequences,
  setConnectionResumePoint,
} from './connectionSequences.ts'
import { EventSequenceTracker } from './eventSequenceTracker.ts'
import { setConnectionLive } from './hostEventSocketRegistry.ts'
import { closeThreadInterestWire, openThreadInterestWire } from './threadInterestWire.ts'

afterEach(() => disposeConnectedHost('mac'))

describe('the position where the next socket resumes', () => {
  it('is set by the first snapshot, and later changed only by events or by the host', () => {
    expect(adoptSnapshotSequence('mac', { sequence: 100, epoch: 'e1' })).toBe(true)
    bumpConnectionSequence('mac', 102)
    // A list or a single thread may contain newer events than have arrived for other threads. So reading them
    // must not change where the next socket resumes.
    adoptSnapshotSequence('mac', { sequence: 110, epoch: 'e1' })
    // Raises only the session's own mark to 120; the connection's `sequence` stays at 102.
    pairedHostSession('mac').advanceResume(120)
    expect(connectionResumePoint('mac')).toEqual({ sequence: 102, epoch: 'e1' })
    // The host's report may move the position back, whereas a bump takes the maximum.
    setConnectionResumePoint('mac', 7, 'e2')
    expect(connectionResumePoint('mac')).toEqual({ sequence: 7, epoch: 'e2' })
  })

  it('ignores snapshots from an earlier connection or another epoch', () => {
    const generation = connectionSequenceGeneration('mac')
    const authority = pairedHistoryResumeAuthority('mac')
    restartConnectionSequences('mac')
    // The restart assigned a new generation, so the saved one no longer matches. No epoch is known
    // yet, so this check alone rejects the snapshot.
    expect(adoptSnapshotSequence('mac', { sequence: 5, generation })).toBe(false)
    setConnectionResumePoint('mac', 0, 'e2')
    // At sequence 0 a matching snapshot would set the position, so only the epoch mismatch keeps 5
    // out.
    expect(adoptSnapshotSequence('mac', { sequence: 5, epoch: 'e1' })).toBe(false)
    expect(connectionResumePoint('mac').sequence).toBe(0)
    expect(pairedHistoryResumeAuthority('mac')).not.toBe(authority)
  })
})

it('starts a new generation when a connection is lost or removed, not when it opens', () => {
  const generations = [connectionGeneration('mac')]
  const note = () => generations.push(connectionGeneration('mac'))
  setConnectionLive('mac', true)
  note()
  setConnectionLive('mac', false)
  note()
  setConnectionLive('mac', true)
  note()
  disposeConnectedHost('mac')
  note()
  expect(generations[1]).toBe(generations[0])
  expect(generations[3]).toBe(generations[2])
  // The five readings hold three values, such as 4, 4, 5, 5, 6: losing the connection and
  // disposing the host each add one.
  expect(new Set(generations).size).toBe(3)
})

it('moves the resume position only after reads that began in the current epoch', () => {
  const tracker = new EventSequenceTracker()
  tracker.recordApplied(10, ['a', 'b'])
  // Thread `a` keeps 10, since an older sequence doesn't lower its mark, while `c` gets 7 although
  // the head is 10.
  tracker.recordApplied(7, ['a', 'c'])
  expect(['a', 'b', 'c', 'd'].map((id) => tracker.threadSequence(id))).toEqual([10, 10, 7, undefined])
  tracker.bindResume(50, 'e1')
  const fence = tracker.resumeFence
  // The epoch is the same, so the position drops to 20 but the fence still matches, and the read
  // can raise it to 30.
  tracker.bindResume(20, 'e1')
  tracker.advanceResume(30, fence)
  expect(tracker.resumeSeq).toBe(30)
  // A new epoch changes the fence, so the read that returns 40 is ignored and the position stays
  // at 5.
  tracker.bindResume(5, 'e2')
  tracker.advanceResume(40, fence)
  expect(tracker.resumeSeq).toBe(5)
})

describe('the list of watched threads', () => {
  const watch = (id: string) => retainRendererEventInterest('runtime', remoteThreadId('mac', id))
  beforeEach(() => void vi.useFakeTimers())
  afterEach(async () => {
    await vi.advanceTimersByTimeAsync(1000)
    vi.useRealTimers()
  })

  it('is sent to a host when it changes, and again after sending has failed', async () => {
    const handles = [watch('a'), retainRendererEventInterest('runtime', remoteThreadId('pc', 'x'))]
    const send = vi.fn(() => true)
    openThreadInterestWire('mac', send, ['a'])
    expect(send).not.toHaveBeenCalled()
    expect(isRendererRuntimeInterestWireCovered(remoteThreadId('mac', 'a'))).toBe(true)

    send.mockReturnValueOnce(false)
    handles.push(watch('b'))
    await vi.advanceTimersByTimeAsync(0)
    expect(isRendererRuntimeInterestWireCovered(remoteThreadId('mac', 'b'))).toBe(false)
    handles.push(watch('c'))
    await vi.advanceTimersByTimeAsync(0)
    // The message carries the whole list, not just the change, so `b` is included although the
    // send before this one failed.
    expect(send).toHaveBeenLastCalledWith({ type: 'thread-item-interests', threadIds: ['c', 'b', 'a'] })

    closeThreadInterestWire('mac')
    expect(isRendererRuntimeInterestWireCovered(remoteThreadId('mac', 'a'))).toBe(false)
    for (const handle of handles) handle.release()
  })

  it('reports how many threads exceed its limit', () => {
    const handles = Array.from({ length: 205 }, (_, index) => watch(`t${index}`))
    const send = vi.fn(() => true)
    openThreadInterestWire('mac', send, [])
    // With 205 threads watched and 5 reported as dropped, the wire takes 200.
    expect(useDroppedRuntimeInterestsStore.getState().droppedRuntimeThreadCount).toBe(5)
    closeThreadInterestWire('mac')
    expect(useDroppedRuntimeInterestsStore.getState().droppedRuntimeThreadsByWire).toEqual({})
    for (const handle of handles) handle.release()
  })
})
