/**
 * Loads the modules that the browser bridge imports on first use. Their code is already part of the window,
 * but each import first loads a small file, which an unreachable host can't serve. Settings would then not be
 * saved, and threads not shown from the cache.
 */
export const preloadBridge = () =>
  Promise.all([
    import('./settingsMirror.ts'),
    import('./threadSnapshots.ts'),
    import('./boundAgentStatuses.ts'),
    import('./reviewCache.ts'),
    import('./files.ts'),
  ])
