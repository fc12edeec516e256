let isActive = false

/** Call it while the user records a new key combination, so that pressing it doesn't run a command. */
export function setShortcutCaptureActive(active: boolean): void {
  isActive = active
}

export const isShortcutCaptureActive = (): boolean => isActive
