/**
 * Imports the modules that the browser bridge needs later. Their code is already part of the window, but the
 * first import of each still fetches a small file from the host. That would fail while the host is
 * unreachable: settings wouldn't be saved, and cached threads wouldn't be shown.
 */
export const preloadBridge = () =>
  Promise.all([
    import('./settingsMirror.ts'),
    import('./threadSnapshots.ts'),
    import('./boundAgentStatuses.ts'),
    import('./reviewCache.ts'),
    import('./files.ts'),
  ])
