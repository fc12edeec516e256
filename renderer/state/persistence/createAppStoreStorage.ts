import type { StorageValue } from 'zustand/middleware'
import { isSideChatOrThreadWindow, readBridge } from '../../runtime/bridge.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { hasDesktopPreload } from '../../runtime/hostObjects.ts'
import { APP_STORE_NAME, APP_STORE_VERSION } from '../app/appRecord.ts'
import type { PersistedAppState, PersistedState } from '../app/types.ts'
import { homeView } from '../view/workspaceView.ts'
import { readHostRecord, readHostRecordWithLegacy, removeHostRecord, writeHostRecord } from './hostRecords.ts'
import { HostStateWriteQueue } from './hostStateWriteQueue.ts'
import { parseJsonText } from './jsonText.ts'
import type { StoreStorage } from './persisted.ts'
import { RendererMetadataCache } from './rendererMetadataCache.ts'
import { reportPersistenceFailure } from './reportPersistenceFailure.ts'
import { keepTabView, withTabView } from './tabView.ts'

/**
 * Storage for persisted stores: the host's database in desktop windows with a local back end, the browser's
 * database in all others. Writing and removing never reject. Reading rejects only when the host can't be
 * reached.
 */
export function createAppStoreStorage<Saved>(): StoreStorage<Saved> {
  const queue = new HostStateWriteQueue(writeAppRecord)
  // Outside a page, for instance in a test, there is no browser storage.
  const cache =
    typeof window === 'undefined'
      ? null
      : new RendererMetadataCache({ parseLegacy: parseJsonText, reportError: reportPersistenceFailure })

  return {
    getItem: async (name) => {
      if (!hasLocalBackend()) {
        const record = ((await cache?.read(name)) ?? null) as PersistedAppState | null
        const own = record && name === APP_STORE_NAME ? withTabView(record) : record
        return own as StorageValue<Saved> | null
      }
      if (name !== APP_STORE_NAME) {
        return ((await readHostRecordWithLegacy(name)) ?? null) as StorageValue<Saved> | null
      }
      const record = await readAppRecord()
      if (record) queue.remember(record)
      return record as StorageValue<Saved> | null
    },

    setItem: async (name, value) => {
      const isAppRecord = name === APP_STORE_NAME
      if (isAppRecord && hasDesktopPreload() && readBridge()?.windowKind !== 'main') return
      if (!hasLocalBackend()) {
        if (isAppRecord) keepTabView(value.state as PersistedState)
        return cache?.write(name, value)
      }
      if (isAppRecord) return queue.write(value as PersistedAppState)
      await writeHostRecord(name, value).catch(wasReported)
    },

    removeItem: async (name) => {
      const isAppRecord = name === APP_STORE_NAME
      if (isAppRecord && hasDesktopPreload() && isSideChatOrThreadWindow()) return
      if (!hasLocalBackend()) return cache?.remove(name)
      if (isAppRecord) return queue.remove(removeAppRecord)
      await removeHostRecord(name).catch(wasReported)
    },
  }
}

function hasLocalBackend(): boolean {
  return hasDesktopPreload() && hasClientCapability('localBackend')
}

/*
 * If the host stores projects and threads, this store only has to save which threads are open (`view`) and
 * how the panes of each group are arranged. They are two host records, so that either can be read when the
 * other is damaged.
 */

async function readAppRecord(): Promise<PersistedAppState | null> {
  const [view, groupLayouts] = await Promise.all([readHostRecord('view'), readHostRecord('groupLayouts')])
  if (view === undefined && groupLayouts === undefined) return null
  const state = { view: view ?? homeView, groupLayouts: groupLayouts ?? {} } as PersistedState
  return { state, version: APP_STORE_VERSION }
}

async function writeAppRecord({ state }: PersistedAppState): Promise<void> {
  await allSettled([
    writeHostRecord('view', state.view ?? homeView),
    ...(state.groupLayouts ? [writeHostRecord('groupLayouts', state.groupLayouts)] : []),
  ])
}

async function removeAppRecord(): Promise<void> {
  await allSettled([
    writeHostRecord('view', homeView),
    removeHostRecord('groupLayouts'),
    removeHostRecord(APP_STORE_NAME),
  ])
}

/** Waits for all writes, then throws the first failure, if any. */
async function allSettled(writes: Promise<void>[]): Promise<void> {
  const outcomes = await Promise.allSettled(writes)
  const failure = outcomes.find((outcome) => outcome.status === 'rejected')
  if (failure) throw failure.reason
}

/** Ignores a failure that was already reported. */
function wasReported(): void {}
