import { fileURLToPath } from 'node:url'
import { normalizePath, type Rolldown } from 'vite'

/** In the order in which a window loads them. What an earlier step has brought is in no later file. */
const STEPS = {
  entry: 'boot/entry.ts',
  runtime: 'remote/browserClient/hostApi.ts',
  // Must bring no store along: those read the runtime while they load, and this one installs a desktop's.
  desktop: 'runtime/startup.ts',
  stores: 'boot/start.tsx',
  window: 'shell/windows/MainWindowApp.tsx',
  providers: 'composer/providerModules.ts',
  drag: 'shell/drag/PaneDragDrop.tsx',
  usage: 'usage/rail/SidebarUsageRail.tsx',
  draft: 'shell/panes/DraftViewHost.tsx',
  thread: 'thread-pane/pane/ThreadPaneContainer.tsx',
}

/**
 * One file for each step of the start. Left alone, the bundler cuts what the steps share with later screens into some
 * hundred files, and fetching those costs more than running them. A step's own module stays outside its file: it may
 * act while it loads, and must not do so because a neighbour was asked for.
 */
export function startChunks(): Rolldown.CodeSplittingGroup[] {
  return Object.entries(STEPS).map(([name, path]) => {
    const step = normalizePath(fileURLToPath(new URL(`../renderer/${path}`, import.meta.url)))
    return {
      debugName: name,
      test: /[\\/]renderer[\\/]/,
      name: (id, graph) => (graph.getModuleInfo(id)?.importers.includes(step) ? name : null),
    }
  })
}
