let isActive = false

/** Call it while the user records a chord, so that pressing it doesn't run a command. */
export function setShortcutCaptureActive(active: boolean): void {
  isActive = active
}

export const isShortcutCaptureActive = (): boolean => isActive
