/**
 * What a browser's bridge loads on a first call came with the window's own code, but each has a small file that leads
 * there. A host that is away by then can't serve it: a setting would not be kept, and a thread not shown from its copy.
 */
export const preloadBridge = () =>
  Promise.all([
    import('./settingsMirror.ts'),
    import('./threadSnapshots.ts'),
    import('./boundAgentStatuses.ts'),
    import('./reviewCache.ts'),
    import('./files.ts'),
  ])
