import { useEffect } from 'react'
import { create } from 'zustand'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { PluginEntry } from '../../contracts/records/extensions/plugin.ts'
import { locationHostPath, type ProjectLocation } from '../../contracts/records/projects/location.ts'
import { onOtherHostBound } from '../../remote/browserClient/boundHost.ts'
import { callHost } from '../../runtime/bridge.ts'

type LoadOptions = { projectLocation?: ProjectLocation | undefined; rescan?: boolean }

type PluginsState = {
  /**
   * Keyed by scope: a project, or the host in general. The list of a project also includes the plugins in its
   * folder.
   */
  pluginsByScope: Readonly<Record<string, PluginEntry[] | undefined>>
  userPluginsDir: string
  /**
   * The scopes (the user or a project) whose plugins were loaded. Includes those that failed, so that not
   * every new view tries to load them again.
   */
  loadedScopes: Readonly<Record<string, boolean | undefined>>
  loading: Readonly<Record<string, boolean | undefined>>
  /** Incremented when the list of plugins has changed, to reload the skills. */
  revision: number
  error: unknown
  /** Loads the plugins. Never rejects, but stores a failure in `error`. */
  load: (options?: LoadOptions) => Promise<void>
}

const NO_PLUGINS: PluginEntry[] = []
/** Incremented on each reset, so that answers to earlier requests are ignored. */
let generation = 0
/** Plugin scans that were requested while the same folders were still being loaded. They run next. */
const waiting = new Map<string, LoadOptions>()

/** The plugins of the hosts, as last loaded by this window. */
export const usePluginsStore = create<PluginsState>()((set, get) => {
  const withMark = (key: string, isLoading: boolean) => {
    const { [key]: _mark, ...others } = get().loading
    return isLoading ? { ...others, [key]: true } : others
  }

  async function load(options: LoadOptions = {}): Promise<void> {
    const { projectLocation, rescan = false } = options
    const key = pluginScopeKey(projectLocation)
    const startedIn = generation
    if (get().loading[key]) {
      // The running request may have started before a plugin was installed, so scan again afterwards.
      if (rescan) waiting.set(key, options)
      return
    }
    set({ loading: withMark(key, true), error: undefined })
    try {
      const payload = projectLocation ? { projectLocation } : {}
      const { plugins, userPluginsDir } = await callHost(rescan ? 'refreshPlugins' : 'listPlugins', payload)
      if (generation === startedIn) {
        const { pluginsByScope, loadedScopes, revision } = get()
        // A new revision makes the skills reload. The loaded skills already include those of all plugins, so
        // this is only needed if the plugins have changed since.
        const known = pluginsByScope[key]
        const isNew = known !== undefined && !isSameData(plugins, known)
        set({
          userPluginsDir,
          revision: isNew ? revision + 1 : revision,
          pluginsByScope: rescan ? { [key]: plugins } : { ...pluginsByScope, [key]: plugins },
          loadedScopes: rescan ? { [key]: true } : { ...loadedScopes, [key]: true },
        })
      }
    } catch (error) {
      if (generation === startedIn) set({ error, loadedScopes: { ...get().loadedScopes, [key]: true } })
    }
    set({ loading: withMark(key, false) })
    const next = waiting.get(key) ?? (generation === startedIn ? undefined : options)
    waiting.delete(key)
    if (next) await load(next)
  }

  return {
    pluginsByScope: {},
    userPluginsDir: '',
    loadedScopes: {},
    loading: {},
    revision: 0,
    error: undefined,
    load,
  }
})

export function resetPluginsStore(): void {
  generation += 1
  // The loaded skills are those of the previous host, too. The new revision makes them reload.
  usePluginsStore.setState(({ revision }) => ({
    pluginsByScope: {},
    loadedScopes: {},
    revision: revision + 1,
  }))
}

onOtherHostBound(resetPluginsStore)

/**
 * Returns the key under which a project's plugins are stored, or the user's plugins if there is no project.
 * Includes the machine, because other machines may have the same path.
 */
export function pluginScopeKey(location: ProjectLocation | undefined): string {
  if (!location) return ''
  const path = locationHostPath(location)
  return location.remoteServerId ? JSON.stringify([location.remoteServerId, path]) : path
}

/** Returns the plugins for a project. Until the project's own list is loaded, returns the user's plugins. */
export function selectPluginsForScope(
  { pluginsByScope }: Pick<PluginsState, 'pluginsByScope'>,
  location: ProjectLocation | undefined,
): PluginEntry[] {
  return pluginsByScope[pluginScopeKey(location)] ?? pluginsByScope[''] ?? NO_PLUGINS
}

export function useEnsurePluginsLoaded(location: ProjectLocation | undefined): void {
  const key = pluginScopeKey(location)
  const isLoaded = usePluginsStore((state) => state.loadedScopes[key])
  useEffect(() => {
    if (!isLoaded) void usePluginsStore.getState().load({ projectLocation: location })
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the key stands for the location
  }, [key, isLoaded])
}
