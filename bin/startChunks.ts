import { fileURLToPath } from 'node:url'
import { normalizePath, type Rolldown } from 'vite'

/**
 * The modules that start the client, in the order in which a window loads them. Each gets one file with the
 * code that it needs and earlier files don't contain.
 */
const STEPS = {
  entry: 'boot/entry.ts',
  runtime: 'remote/browserClient/hostApi.ts',
  // This module installs the access to the host, which stores read when they load. So it must not import any
  // store.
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
 * Creates one file for each module in STEPS, with the code that this module imports. By default, the bundler
 * would split the code that the start shares with later screens into some hundred files, and fetching those
 * takes longer than running them. The module itself stays outside of its file, because its side effects must
 * not happen when another module of the file is imported.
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
