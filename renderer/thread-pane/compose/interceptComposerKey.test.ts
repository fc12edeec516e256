/*
 * Simulates a held Ctrl+Shift+D as one initial key event and two repeats. Each must be reported as
 * handled and have its default prevented, although the action runs just for the first.
 */
import type { KeyboardEvent } from 'react'
import { expect, it, vi } from 'vitest'
import { testThread } from '../../state/app/testStore.ts'
import { type ComposerKeyContext, interceptComposerKey } from './interceptComposerKey.ts'

it('runs a shortcut only once while its key is held down', () => {
  const onStartDictation = vi.fn(() => true)
  // Holds just what this path reads, so the cast hides that other context members are undefined.
  const context = {
    thread: { ...testThread('a'), presentationMode: 'gui' },
    controls: [],
    onStartDictation,
  } as Partial<ComposerKeyContext> as ComposerKeyContext
  const [preventDefault, stopPropagation] = [vi.fn(), vi.fn()]
  const key = { key: 'D', code: 'KeyD', ctrlKey: true, shiftKey: true, preventDefault, stopPropagation }
  for (const repeat of [false, true, true]) {
    expect(interceptComposerKey({ ...key, repeat } as unknown as KeyboardEvent, context)).toBe(true)
  }
  expect(preventDefault).toHaveBeenCalledTimes(3)
  expect(onStartDictation).toHaveBeenCalledOnce()
})
