import { useEffect } from 'react'
import { create } from 'zustand'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { PluginEntry } from '../../contracts/records/extensions/plugin.ts'
import { locationHostPath, type ProjectLocation } from '../../contracts/records/projects/location.ts'
import { onOtherHostBound } from '../../remote/browserClient/boundHost.ts'
import { callHost } from '../../runtime/bridge.ts'

type LoadOptions = { projectLocation?: ProjectLocation | undefined; rescan?: boolean }

type PluginsState = {
  /** By scope: the user's own, or those of a project's place too. */
  pluginsByScope: Readonly<Record<string, PluginEntry[] | undefined>>
  userPluginsDir: string
  /** Loads that have ended, also those that failed: nothing tries again by itself. */
  loadedScopes: Readonly<Record<string, boolean | undefined>>
  loading: Readonly<Record<string, boolean | undefined>>
  /** Rises when other plugins were found than before. Skills are then looked for anew. */
  revision: number
  error: unknown
  /** Never rejects. */
  load: (options?: LoadOptions) => Promise<void>
}

const NO_PLUGINS: PluginEntry[] = []
/** Rises with each reset, so that answers from before are told apart. */
let generation = 0
/** Loads that were asked for while one of the same scope was under way. */
const waiting = new Map<string, LoadOptions>()

/** The host's plugins, as this window last heard of them. */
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
      // A scan right after an installation must not be lost.
      if (rescan) waiting.set(key, options)
      return
    }
    set({ loading: withMark(key, true), error: undefined })
    try {
      const payload = projectLocation ? { projectLocation } : {}
      const { plugins, userPluginsDir } = await callHost(rescan ? 'refreshPlugins' : 'listPlugins', payload)
      if (generation === startedIn) {
        const { pluginsByScope, loadedScopes, revision } = get()
        // The host looks for skills in all plugins anyway: only a change makes what it found before outdated.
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
  // The skills, too, were those of another host.
  usePluginsStore.setState(({ revision }) => ({
    pluginsByScope: {},
    loadedScopes: {},
    revision: revision + 1,
  }))
}

onOtherHostBound(resetPluginsStore)

/** A folder of this window's host by its path. Other machines may have one at the same place. */
export function pluginScopeKey(location: ProjectLocation | undefined): string {
  if (!location) return ''
  const path = locationHostPath(location)
  return location.remoteServerId ? JSON.stringify([location.remoteServerId, path]) : path
}

/** Until a project's own list is there, the user's plugins stand in. */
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
