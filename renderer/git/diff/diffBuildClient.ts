import { DiffFile } from '@git-diff-view/react'
import { useResolvedTheme } from '../../frame/provider/resolvedTheme.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import {
  buildDiffFile,
  type DiffBuildItem,
  type DiffBuildReply,
  type DiffBuildRequest,
  type DiffBuildResult,
  type DiffTheme,
} from './buildDiffFile.ts'

const WORKER_TIMEOUT_MS = 1500
/**
 * Up to this many characters, building a diff in the page is faster than sending it to the worker and back.
 */
const SMALL_BUILD = 16_000

/**
 * Functions that end a request to the worker, keyed by the request's id. They take the worker's results.
 * Without results, they build the diffs on this thread instead.
 */
const pending = new Map<number, (results?: DiffBuildResult[]) => void>()
let worker: Worker | undefined
let nextId = 0

/** Builds diffs in a worker. Never fails: without a worker, or if it is slow, builds on this thread. */
export async function buildDiffFiles(
  items: DiffBuildItem[],
  theme: DiffTheme = 'dark',
): Promise<DiffBuildResult[]> {
  const buildHere = () => items.map((item) => buildDiffFile(item, theme))
  const isBrowserClient = isRemoteHttpWebsocketTransport()
  // Build a single file here, because a browser has to load the worker's script over the network, which would
  // take longer.
  if ((isBrowserClient && items.length === 1) || typeof Worker === 'undefined') return buildHere()
  const texts = items.flatMap(({ diff, oldContent = '', newContent = '' }) => [diff, oldContent, newContent])
  if (texts.reduce((length, text) => length + text.length, 0) <= SMALL_BUILD) return buildHere()

  const id = nextId++
  return new Promise((resolve) => {
    const timer = setTimeout(() => pending.get(id)?.(), WORKER_TIMEOUT_MS)
    pending.set(id, (results) => {
      pending.delete(id)
      clearTimeout(timer)
      resolve(results ?? buildHere())
    })
    try {
      worker ??= startWorker()
      worker.postMessage({
        id,
        items,
        theme,
        ...(isBrowserClient && { fastTemplates: false }),
      } satisfies DiffBuildRequest)
    } catch {
      giveUpWorker()
    }
  })
}

/** Creates a model for the diff view. It uses memory until its `clear` is called. */
export function createDiffFile(
  data: DiffBuildResult['data'],
  bundle: NonNullable<DiffBuildResult['bundle']>,
): DiffFile {
  return DiffFile.createInstance(data, bundle)
}

export const useDiffTheme = (): DiffTheme => useResolvedTheme()

function startWorker(): Worker {
  const started = new Worker(new URL('./diffBuildWorker.ts', import.meta.url), { type: 'module' })
  started.addEventListener('message', ({ data }: MessageEvent<DiffBuildReply>) =>
    pending.get(data.id)?.(data.results),
  )
  started.addEventListener('messageerror', giveUpWorker)
  started.addEventListener('error', (event) => {
    // Handle the worker's error here. Otherwise, it would reach the window and open the crash screen.
    event.preventDefault()
    giveUpWorker()
  })
  return started
}

function giveUpWorker(): void {
  worker?.terminate()
  worker = undefined
  for (const answer of pending.values()) answer()
}
