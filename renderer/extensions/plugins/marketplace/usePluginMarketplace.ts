/*
 * Holds the marketplace state of one host and runs catalog actions against it. Opening a host
 * lists its catalogs and then loads those that were never loaded; after that, run sends one action
 * at a time, stores the answer and applies the consequences to the installed plugins. A shared
 * lock carries a busy flag and a generation number. The generation changes when the host changes
 * or the component unmounts, and older replies then no longer touch the state.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type {
  PluginCatalogAction,
  PluginCatalogResult,
  PluginEntry,
  PluginInspection,
} from '../../../contracts/records/extensions/plugin.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { usePluginHost } from '../host/pluginHost.tsx'
import { usePluginsStore } from '../usePluginsStore.ts'

export type MarketplaceTarget = { catalogId: string; entryName: string }
/**
 * Encodes the pair as JSON so that different pairs can't share a key. Joined with a colon, "a"
 * with "b:c" and "a:b" with "c" would both become "a:b:c".
 */
export const pluginCatalogEntryKey = ({ catalogId, entryName }: MarketplaceTarget) =>
  JSON.stringify([catalogId, entryName])

const isSameTarget = (a: MarketplaceTarget, b: MarketplaceTarget) =>
  pluginCatalogEntryKey(a) === pluginCatalogEntryKey(b)

/**
 * What the hook needs from a host. pluginCatalog performs the action; the others bring the plugin
 * settings and the plugin list in line with it afterwards.
 */
export type PluginMarketplaceOps = {
  pluginCatalog: (action: PluginCatalogAction) => Promise<PluginCatalogResult>
  installPlugin: (plugin: PluginEntry) => Promise<void>
  renamePlugin: (former: string, plugin: PluginEntry) => Promise<void>
  uninstallPlugin: (plugin: PluginEntry) => Promise<void>
  /**
   * Looks in the plugin list as currently known, and may find nothing.
   */
  findPlugin: (name: string) => PluginEntry | undefined
  reloadPlugins: () => Promise<void>
}

export type PluginMarketplace = {
  result: PluginCatalogResult
  busy: boolean
  /** The error of the last action or load. */
  error: string | undefined
  /** The package that the user is reviewing before its installation. */
  review: { target: MarketplaceTarget; inspection: PluginInspection } | undefined
  clearReview: () => void
  /** Resolves to undefined if the action failed, was refused or is no longer relevant. */
  run: (action: PluginCatalogAction) => Promise<PluginCatalogResult | undefined>
}

const EMPTY: PluginCatalogResult = { catalogs: [], installations: [] }

/** Returns the catalogs of one host and the plugins installed from them. One action runs at a time. */
export function usePluginMarketplace(
  location: ProjectLocation | undefined,
  givenOps?: PluginMarketplaceOps,
  hostKey = 'local',
): PluginMarketplace {
  const host = usePluginHost()
  // This object is new on each render when no ops are given, so it must not become a dependency of
  // the loading effect.
  const ops: PluginMarketplaceOps = givenOps ?? {
    ...host,
    // Searches the lists of all scopes but accepts only plugins with the source 'user', so a
    // plugin of the same name from another source isn't uninstalled by mistake.
    findPlugin: (name) =>
      Object.values(usePluginsStore.getState().pluginsByScope)
        .flatMap((plugins) => plugins ?? [])
        .find((plugin) => plugin.source === 'user' && plugin.name === name),
    reloadPlugins: () => usePluginsStore.getState().load({ projectLocation: location, rescan: true }),
  }
  const [result, setResult] = useState(EMPTY)
  const [busy, setBusy] = useState(true)
  const [error, setError] = useState<string>()
  const [review, setReview] = useState<PluginMarketplace['review']>()
  /** Prevents two actions at a time. A ref, because the state is outdated until the next render. */
  const lock = useRef({ busy: true, generation: 0 })

  // An effect event sees the ops of the latest render without making the effect run again. The
  // list is shown before the missing catalogs load, but the lock stays closed until they are done.
  const open = useEffectEvent(async (isWanted: () => boolean) => {
    try {
      const list = await ops.pluginCatalog({ action: 'list' })
      if (!isWanted()) return
      setResult(list)
      setError(await refreshUnrefreshedCatalogs(list, setResult, isWanted, ops.pluginCatalog))
    } catch (reason) {
      if (isWanted()) setError(translateErrorMessage(reason))
    }
    if (!isWanted()) return
    lock.current.busy = false
    setBusy(false)
  })
  useEffect(() => {
    // Replies are tied to this number. The first host gets 1; on a switch the cleanup makes it 2
    // and the next effect 3, so a late reply for the first host compares 1 with 3 and is ignored.
    const generation = ++lock.current.generation
    lock.current.busy = true
    const { current } = lock
    void open(() => current.generation === generation)
    return () => void (current.generation += 1)
  }, [hostKey])

  async function run(action: PluginCatalogAction): Promise<PluginCatalogResult | undefined> {
    // A second action is refused, not queued. This also applies while the first list is still
    // loading.
    if (lock.current.busy) return undefined
    const { generation } = lock.current
    const isWanted = () => lock.current.generation === generation
    lock.current.busy = true
    setBusy(true)
    setError(undefined)
    // Installing and updating keep the review open while they run, so it is still there if they
    // fail. Other actions close it at once.
    if (action.action !== 'install' && action.action !== 'update') setReview(undefined)
    try {
      // Looked up before the host removes the package, because followUp needs the entry afterwards
      // and a reloaded list may no longer contain it.
      const removed = action.action === 'remove-package' ? ops.findPlugin(action.pluginName) : undefined
      const answer = await ops.pluginCatalog(action)
      if (isWanted()) {
        setResult(answer)
        setReview(undefined)
      }
      await followUp(action, answer, removed, isWanted)
      return isWanted() ? answer : undefined
    } catch (reason) {
      if (isWanted()) setError(translateErrorMessage(reason))
      return undefined
    } finally {
      // After a host change the lock belongs to the new host's loading. Releasing it here would
      // let a second action start beside that one.
      if (isWanted()) {
        lock.current.busy = false
        setBusy(false)
      }
    }
  }

  async function followUp(
    action: PluginCatalogAction,
    answer: PluginCatalogResult,
    removed: PluginEntry | undefined,
    isWanted: () => boolean,
  ): Promise<void> {
    const { inspection } = answer
    // The host has already completed the action, so apply its result even if the user has left the page.
    switch (action.action) {
      case 'list': {
        if (!isWanted()) return
        const failure = await refreshUnrefreshedCatalogs(answer, setResult, isWanted, ops.pluginCatalog)
        if (isWanted()) setError(failure)
        return
      }
      case 'inspect':
        if (inspection && isWanted()) setReview({ target: action, inspection })
        return
      case 'install':
      case 'update':
        // Without an inspection there is no plugin to install or rename, so the reload is skipped
        // too.
        if (!inspection) return
        if (action.action === 'install') await ops.installPlugin(inspection.plugin)
        else {
          // result is still the value of the render that created this run, so it holds the
          // installations from before the update. If the package was called "notes" and is now
          // "notes-pro", the settings entry is renamed; with an unchanged name only the reload
          // follows.
          const former = result.installations.find((each) => isSameTarget(each, action))?.pluginName
          if (former && former !== inspection.plugin.name) await ops.renamePlugin(former, inspection.plugin)
        }
        break
      case 'remove-package':
        if (removed) await ops.uninstallPlugin(removed)
        break
      default:
        return
    }
    // The action has changed the installed plugins. The composer and other pages also use their list, so
    // reload it.
    await ops.reloadPlugins()
  }

  return { result, busy, error, review, clearReview: () => setReview(undefined), run }
}

/** Loads the catalogs that were never loaded, one after another. Returns the last error, if any. */
export async function refreshUnrefreshedCatalogs(
  { catalogs }: PluginCatalogResult,
  setResult: (result: PluginCatalogResult) => void,
  isWanted: () => boolean,
  pluginCatalog: PluginMarketplaceOps['pluginCatalog'],
): Promise<string | undefined> {
  // One failing catalog doesn't stop the rest, and a later failure replaces an earlier one. If the
  // first and third of three catalogs have refreshedAt 0 and both fail, the second is skipped and
  // the third's message is returned.
  let failure: string | undefined
  for (const { id, refreshedAt } of catalogs) {
    if (refreshedAt !== 0) continue
    // Checked before each request, so that leaving the page stops the remaining ones.
    if (!isWanted()) break
    try {
      const answer = await pluginCatalog({ action: 'refresh', catalogId: id })
      if (isWanted()) setResult(answer)
    } catch (reason) {
      failure = translateErrorMessage(reason)
    }
  }
  return failure
}
