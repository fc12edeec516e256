import * as z from 'zod'
import type { StoreApi } from 'zustand'
import { readStoredJson, writeStoredJson } from '../../contracts/settings/storedValues.ts'
import { ShellTabSchema } from './shellTabs.ts'

/*
 * Shells keep running when their window is closed, but can only be reached through a tab. So the windows of a
 * browser share a list of their tabs, and a new window takes over those that no open window has.
 */

const LIST_KEY = 'quorvane-terminal-tabs'
const CHANNEL = 'quorvane-terminal-tabs-v1'
/**
 * How long a new window waits for the other windows to name their tabs. If one answers later, its tabs are
 * shown twice.
 */
const ANSWERS_MS = 500

/** Global terminals have no project. */
const ListedTabSchema = ShellTabSchema.partial({ projectId: true })
export type ListedTab = z.infer<typeof ListedTabSchema>

type TabStore = Pick<StoreApi<{ tabs: readonly ListedTab[] }>, 'getState' | 'subscribe'>

const stores: TabStore[] = []

export function listTabs(store: TabStore): void {
  if (stores.push(store) === 1) answerOtherWindows()
  store.subscribe(({ tabs }, { tabs: before }) => {
    if (tabs !== before) replaceListed(before, tabs)
  })
}

export const unlistTab = (tab: ListedTab): void => replaceListed([tab], [])

export async function readOrphanedTabs(): Promise<ListedTab[]> {
  if (readList().length === 0) return []
  const held = new Set<unknown>()
  const channel = new BroadcastChannel(CHANNEL)
  channel.addEventListener('message', ({ data }: MessageEvent<unknown>) => {
    if (Array.isArray(data)) for (const id of data) held.add(id)
  })
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has no origin
  channel.postMessage('which?')
  await new Promise((resolve) => setTimeout(resolve, ANSWERS_MS))
  channel.close()
  // Read this window's own tabs directly. While the window starts, it may be too busy to answer its own
  // message in time.
  const own = heldIds()
  return readList().filter(({ id }) => !held.has(id) && !own.includes(id))
}

const heldIds = () => stores.flatMap((store) => store.getState().tabs.map(({ id }) => id))

function answerOtherWindows(): void {
  if (typeof window === 'undefined') return
  const channel = new BroadcastChannel(CHANNEL)
  channel.addEventListener('message', ({ data }: MessageEvent<unknown>) => {
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has no origin
    if (data === 'which?') channel.postMessage(heldIds())
  })
}

function replaceListed(before: readonly ListedTab[], tabs: readonly ListedTab[]): void {
  const replaced = new Set([...before, ...tabs].map(({ id }) => id))
  writeStoredJson(LIST_KEY, [...readList().filter(({ id }) => !replaced.has(id)), ...tabs])
}

function readList(): ListedTab[] {
  return z.array(ListedTabSchema).catch([]).parse(readStoredJson(LIST_KEY))
}
