import { isMacPlatform, isWindowsPlatform } from '../../runtime/bridge.ts'
import type { ThemeAppearance } from '../../theme/deriveThemePalette.ts'

const TINT_VARIABLE = '--sidebar-glass-tint'

/** The default tint of the translucent sidebar, in percent. */
export function defaultSidebarGlassTint(appearance: ThemeAppearance): number {
  const isLight = appearance === 'light'
  if (isMacPlatform()) return isLight ? 35 : 65
  return isLight ? 65 : 85
}

/** Sets the tint of the translucent sidebar. Only macOS and Windows support it. */
export function applySidebarGlassTint(
  element: HTMLElement,
  tint: number | null | undefined,
  isEnabled: boolean,
): void {
  if (isEnabled && typeof tint === 'number' && (isWindowsPlatform() || isMacPlatform())) {
    const value = `color-mix(in oklab, var(--content-background) ${tint}%, transparent)`
    element.style.setProperty(TINT_VARIABLE, value)
  } else {
    element.style.removeProperty(TINT_VARIABLE)
  }
}
