let isActive = false

/**
 * Disables all commands while the user records a new key combination, because pressing it could otherwise run
 * one.
 */
export function setShortcutCaptureActive(active: boolean): void {
  isActive = active
}

export const isShortcutCaptureActive = (): boolean => isActive
