/*
 * Checks when `resolveHostFileAccess` leaves file work to the host bridge and when it returns
 * functions backed by the browser. The ports are filled with stubs before each test and reset
 * afterwards, together with the global `quorvane`, because both are shared state.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { Project } from '../../contracts/records/projects/project.ts'
import { installBrowserClientRuntime } from '../clientRuntime.ts'
import { fillRuntimePorts } from '../ports.ts'
import { resolveHostFileAccess } from './hostFileAccess.ts'

const project = { id: 'p1' } as Project
const image = { data: new Uint8Array([1]), extension: 'png' }
let saved: Promise<unknown>

beforeEach(() => {
  fillRuntimePorts({
    hostAdapterOfRecord: () => ({ runsOnThisMachine: true }),
    browserFiles: {
      pickFiles: async () => [],
      importFiles: async () => [],
      // `saved` is read when an image is staged, so a test must assign it before it calls
      // `saveClipboardImage`.
      stageClientDraftAsset: (blob, name) => ({ path: `asset:${blob.type}/${name}`, saved }),
      clientDraftPersistenceError: (cause) => new Error("Your draft couldn't be saved", { cause }),
    },
  })
})
afterEach(() => {
  globalThis.quorvane = undefined
  fillRuntimePorts({ hostAdapterOfRecord: () => undefined, browserFiles: null })
})

it("uses the window's own host for files on this machine", () => {
  expect(resolveHostFileAccess(project)).toEqual({})
})

it('stores a pasted image in the browser if the window has no back end', async () => {
  globalThis.quorvane = {}
  installBrowserClientRuntime({})
  const { saveClipboardImage } = resolveHostFileAccess(project)
  saved = Promise.resolve()
  expect(await saveClipboardImage!(image)).toBe('asset:image/png/clipboard.png')
  // The second save fails after staging, so the rejection must arrive as the draft error instead
  // of "quota".
  saved = Promise.reject(new Error('quota'))
  await expect(saveClipboardImage!(image)).rejects.toThrow("Your draft couldn't be saved")
})
