import { expect, it, vi } from 'vitest'
import { createStore } from 'zustand'
import { formatBytes } from './formatBytes.ts'
import {
  isAbsolutePath,
  isMarkdownPath,
  mediaKindForPath,
  pathBasename,
  splitDirAndBasename,
  stripDriveLetterSlash,
} from './paths.ts'
import { mirrorStoreToLocalStorage, readPersistedState } from './persistedState.ts'
import { extractSelectorPayloads, stripSelectorBlocks } from './selectorBlocks.ts'

it('reads paths of any system', () => {
  expect(pathBasename('C:\\code\\a.ts')).toBe('a.ts')
  expect(pathBasename('/code/')).toBe('')
  expect(splitDirAndBasename('/code/a.ts')).toEqual({ dirWithSlash: '/code/', basename: 'a.ts' })
  expect(['/C:/x', '/code'].map(stripDriveLetterSlash)).toEqual(['C:/x', '/code'])
  expect(['/a', '\\\\host\\a', 'C:\\a', 'C:a', 'a/b'].map(isAbsolutePath)).toEqual([
    true,
    true,
    true,
    false,
    false,
  ])
  expect(['A.MD', 'a.markdown'].map(isMarkdownPath)).toEqual([true, false])
  expect(mediaKindForPath('a.svg')).toBeNull()
  expect(mediaKindForPath('a.PNG')).toEqual({ kind: 'image', mime: 'image/png' })
})

it.each([
  [0, '0 B'],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [1024 ** 2 - 1, '1024.0 KB'],
  [5 * 1024 ** 4, '5120.0 GB'],
])('writes %d bytes as %s', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text)
})

it('finds the picked elements of a message and hides their blocks', () => {
  const block = (json: string) => `\n\`\`\`xv-selector\n${json}\n\`\`\``
  const message = `Fix this${block('{"selector":"#a"}')} and${block('[]')}${block('{"selector":"#b","name":"B"}')}.`
  expect(extractSelectorPayloads(message)).toEqual([{ selector: '#a' }, { selector: '#b', name: 'B' }])
  expect(stripSelectorBlocks(message)).toBe('Fix this\n and\n\n.')
  expect(extractSelectorPayloads('```xv-selector {"selector":"#a"}\n```')).toEqual([])
})

it('keeps a part of a store in the browser, and writes only what changed', () => {
  const stored = new Map<string, string>()
  const setItem = vi.fn((key: string, value: string) => void stored.set(key, value))
  vi.stubGlobal('localStorage', { getItem: (key: string) => stored.get(key) ?? null, setItem })
  const store = createStore(() => ({ width: 1, order: 'manual', noise: 0 }))
  mirrorStoreToLocalStorage(store, 'panel', ({ width, order }) => ({ width, order }))
  store.setState({ noise: 1 })
  expect(setItem).not.toHaveBeenCalled()
  store.setState({ width: 2 })
  expect(readPersistedState('panel')).toEqual({ width: 2, order: 'manual' })
  stored.set('panel', '{"width":2,"order":"created"}') // By another window.
  store.setState({ width: 3 })
  expect(readPersistedState('panel')).toEqual({ width: 3, order: 'created' })

  stored.set('enveloped', '{"state":{"width":3},"version":1}')
  stored.set('number', '3')
  stored.set('broken', '{')
  expect(['enveloped', 'number', 'broken'].map(readPersistedState)).toEqual([{ width: 3 }, null, null])
  vi.unstubAllGlobals()
})
