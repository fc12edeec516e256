/*
 * Makes `stat` hang to show that findNamedFiles still answers, without the files, after a single
 * request.
 */
import type * as files from 'node:fs/promises'
import { expect, it, onTestFinished, vi } from 'vitest'
import { findNamedFiles } from './namedFiles.ts'

/** Simulates an unreachable disk, which never answers, not even with an error. */
const stat = vi.hoisted(() => vi.fn<() => Promise<never>>(() => new Promise(() => undefined)))
vi.mock('node:fs/promises', async (original) => ({ ...(await original<typeof files>()), stat }))

it('stops waiting for an unreachable disk, and checks it only once for several files', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const prompt = 'Compare @/net/cakes/a.csv with @/net/cakes/b.csv'
  const found = findNamedFiles({ prompt }, '/project')
  // The time has to advance before `found` is awaited: with fake timers, nothing else would let
  // the time limit pass.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await found).toEqual({ typed: [], pictures: new Map() })
  expect(stat).toHaveBeenCalledOnce()
})
