let isActive = false

/** While the user records a chord, pressing it must not run what it is bound to. */
export function setShortcutCaptureActive(active: boolean): void {
  isActive = active
}

export const isShortcutCaptureActive = (): boolean => isActive
