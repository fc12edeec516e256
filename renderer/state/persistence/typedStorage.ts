/**
 * For what was typed and isn't sent or saved yet: it outlasts a reload, and on the desktop a closed or killed program too,
 * since its main window is the same one each time. Tabs of a browser share their local storage, so there each keeps its own.
 */
export const typedStorage = (): Storage =>
  globalThis.quorvaneHost?.windowKind === 'main' ? localStorage : sessionStorage
