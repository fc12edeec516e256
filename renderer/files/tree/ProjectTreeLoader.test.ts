/*
 * Tests when the loader requests folder listings and which answers reach the store. The source is
 * a fake whose promises stay open until a test answers or fails them, and fake timers control the
 * reload delay. Before each test, the store gets a new root and the loader completes its first
 * load, so a test starts with an up-to-date root folder and no open requests.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import { ProjectTreeLoader } from './ProjectTreeLoader.ts'

const view = {}
const tree = useProjectTreeStore.getState
let asked: { path: string; answer: (name: string) => void; fail: (error: Error) => void }[]
let loader: ProjectTreeLoader

/**
 * Empties the list before answering, so requests that the loader makes in response stay open for
 * the next call. Advancing by 0 ms lets the promise callbacks run.
 */
async function answerAll(name: string) {
  for (const { answer } of asked.splice(0)) answer(name)
  await vi.advanceTimersByTimeAsync(0)
}
const shown = (path = '') => tree().directoryEntries[path]?.map(({ name }) => name)

beforeEach(async () => {
  vi.useFakeTimers()
  asked = []
  // Reset the store before creating the loader, which remembers the store's generation and ignores
  // answers once that has changed.
  tree().resetForRoot(crypto.randomUUID())
  const list = (path: string) =>
    new Promise<never[]>((resolve, fail) =>
      asked.push({ path, fail, answer: (name) => resolve([{ name } as never]) }),
    )
  loader = new ProjectTreeLoader({ list, forgetRequests() {} }, 0)
  loader.update(view, 0, true)
  await answerAll('first')
})
afterEach(() => void vi.useRealTimers())

it('reloads the file tree once for several quick changes', async () => {
  // The changes come at 0, 100 and 200 ms. The first one starts the 275 ms timer and the others
  // don't extend it, so the single request is made before the loop ends at 300 ms.
  for (const token of [1, 2, 3]) {
    expect(asked).toEqual([])
    loader.update(view, token, true)
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(asked).toHaveLength(1)
  await answerAll('second')
  await vi.advanceTimersByTimeAsync(1000)
  expect([shown(), asked, tree().loadingPaths]).toEqual([['second'], [], {}])
})

it('reloads the file tree immediately if the user opens a folder after a change', async () => {
  loader.update(view, 1, true)
  void loader.load(['src'])
  expect(asked.map(({ path }) => path).sort()).toEqual(['', 'src'])
  await answerAll('second')
  await vi.advanceTimersByTimeAsync(1000)
  expect(asked).toEqual([])
})

it('reloads a hidden file tree only when it is shown again', async () => {
  loader.update(view, 1, false)
  await vi.advanceTimersByTimeAsync(1000)
  expect(asked).toEqual([])
  loader.update(view, 1, true)
  expect(asked).toHaveLength(1)
})

// The second call only queues the folder, because a load is already running. Its request is made
// after the old answer has been discarded, hence the two rounds of answers.
it('shows only the newer result when a folder was requested twice', async () => {
  void loader.load(['src'])
  void loader.load(['src'])
  await answerAll('old')
  expect(shown('src')).toBeUndefined()
  await answerAll('new')
  expect(shown('src')).toEqual(['new'])
})

it('ignores a list of files that arrives after the file tree has changed to another root folder', async () => {
  void loader.refresh()
  tree().resetForRoot('other')
  await answerAll('late')
  expect(shown()).toBeUndefined()
})

it('shows a deleted folder as empty', async () => {
  const loading = loader.load(['gone'])
  asked[0]!.fail(Object.assign(new Error('missing'), { code: 'ENOENT' }))
  await loading
  expect(shown('gone')).toEqual([])
})

it("stops looking for a file if the new list of its folder doesn't contain it", async () => {
  loader.update(view, 0, false)
  tree().setWantedPath('src/lost.ts')
  // The hidden loader keeps the folder queued without requesting it, so this resolves at once and
  // the wanted path remains.
  await loader.load(['src'])
  expect(tree().wantedPath).toBe('src/lost.ts')
  loader.update(view, 0, true)
  await answerAll('found.ts')
  expect([shown('src'), tree().wantedPath]).toEqual([['found.ts'], null])
})
