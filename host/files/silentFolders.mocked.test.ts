import type * as files from 'node:fs/promises'
import { expect, it, onTestFinished, vi } from 'vitest'
import { checkFolder, checkFolders, requireReachableFolder } from './silentFolders.ts'

/** Lets tests simulate an unreachable disk, where `stat` neither returns nor fails. */
const stat = vi.hoisted(() => vi.fn<(path?: string) => Promise<void>>())
vi.mock('node:fs/promises', async (original) => ({ ...(await original<typeof files>()), stat }))

it('checks an unresponsive folder only once, until its disk is back', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let comeBack = () => undefined as void
  stat.mockImplementationOnce(() => new Promise((resolve) => (comeBack = resolve)))
  const first = expect(requireReachableFolder('/net/cakes')).rejects.toThrow("/net/cakes can't be accessed")
  await vi.advanceTimersByTimeAsync(60_000)
  await first
  // Later callers get the answer immediately, instead of waiting for the disk again.
  expect(await checkFolder('/net/cakes')).toBe('silent')
  expect(stat).toHaveBeenCalledOnce()

  comeBack()
  await vi.advanceTimersByTimeAsync(0)
  stat.mockResolvedValueOnce().mockRejectedValueOnce(new Error('ENOENT'))
  expect(await checkFolder('/net/cakes')).toBe('there')
  expect(await requireReachableFolder('/net/cakes')).toBe('missing')
})

it('checks only one of several neighbouring folders on an unresponsive disk', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  stat.mockReset().mockImplementation(async (path = '') => {
    if (path.startsWith('/net')) await new Promise(() => undefined)
    if (path.endsWith('gone')) throw new Error('ENOENT')
  })
  const found = checkFolders(['/net/a', '/home/a', '/net/b', '/home/gone', '/net/c', '/home/a'])
  await vi.advanceTimersByTimeAsync(15_000)
  expect(Object.fromEntries(await found)).toEqual({
    '/net/a': 'silent',
    '/net/b': 'silent',
    '/net/c': 'silent',
    '/home/a': 'there',
    '/home/gone': 'missing',
  })
  expect(stat.mock.calls.filter(([path]) => path?.startsWith('/net'))).toHaveLength(1)
})
