import { fileURLToPath } from 'node:url'
import { normalizePath, type Rolldown } from 'vite'

/** The steps of the start, in the order in which a window loads them. No file repeats earlier code. */
const STEPS = {
  entry: 'boot/entry.ts',
  runtime: 'remote/browserClient/hostApi.ts',
  // Must not import any store: stores read the runtime when they load, and this step installs the desktop's.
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
 * Creates one file for each step of the start. By default, the bundler would split the code that the steps
 * share with later screens into some hundred files, and fetching those takes longer than running them. Each
 * step's own module stays outside of its file. It may have side effects, which must not happen when only
 * another module of that file is needed.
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
