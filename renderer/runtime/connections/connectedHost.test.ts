/*
 * Checks that disposing one host ends its stored values and its pending timer, without touching
 * another host or a later object with the same key.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { connectedHost, disposeConnectedHost, findConnectedHost, PerHost } from './connectedHost.ts'

afterEach(() => {
  disposeConnectedHost('mac')
  disposeConnectedHost('pc')
  vi.useRealTimers()
})

/** Throws when called as a method, like a browser's `clearInterval`. */
function refusesAsMember(this: unknown): void {
  // Modules run in strict mode, so a plain call leaves `this` undefined, while a call through an
  // object would set it.
  if (this !== undefined) throw new TypeError('Illegal invocation')
}

it('disposes everything that is stored for a host, and nothing of other hosts', () => {
  const ended: string[] = []
  const images = new PerHost<string>((name, key) => {
    ended.push(`${name} of ${key}`)
    // The callback that cleans up a removed value may store another one for the same host.
    notes.set(key, 'late')
  })
  const notes = new PerHost<string>((note) => ended.push(note))
  const timers = new PerHost<string>(refusesAsMember)
  for (const key of ['mac', 'pc']) {
    timers.set(key, 'timer')
    notes.set(key, `note on ${key}`)
    images.set(key, 'images')
  }
  disposeConnectedHost('mac')
  // The late note is cleaned up too: the host stays registered until its values are gone, and
  // iterating a Map also visits entries added meanwhile.
  expect(ended).toEqual(['note on mac', 'images of mac', 'late'])
  expect(findConnectedHost('mac')).toBeUndefined()
  expect(images.entries()).toEqual([['pc', 'images']])
})

it('stops pending work for a removed host, even if that host is paired again', async () => {
  vi.useFakeTimers()
  const retry = vi.fn()
  const before = connectedHost('mac')
  before.enter({ name: 'waiting', timer: setTimeout(retry, 1000) as never })
  disposeConnectedHost('mac')
  const after = connectedHost('mac')
  // Ignored, because no phase can follow `gone`.
  before.enter({ name: 'resting' })
  expect([before.phase.name, after.phase.name]).toEqual(['gone', 'resting'])
  await vi.advanceTimersByTimeAsync(5000)
  expect(retry).not.toHaveBeenCalled()
})
