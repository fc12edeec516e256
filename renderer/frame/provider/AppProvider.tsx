import { type ReactNode, useEffect } from 'react'
import { I18nProvider } from 'react-aria-components/I18nProvider'
import { isBrowserHost, isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { markTheme, resolveThemeAppearance, writeBootThemeCache } from '../../theme/applyAppTheme.ts'
import { captureRendererException } from '../telemetry/crashReporting.ts'
import { dynamicActivate } from '../text/i18n.ts'
import { readSystemLanguages, resolveAppLocale } from '../text/locales.ts'
import { useActiveLocale } from '../text/useActiveLocale.ts'
import { AskedConfirmation } from '../controls/AskedConfirmation.tsx'
import { enterFieldBesideMenu } from '../controls/enterFieldBesideMenu.ts'
import { guardDoubleClicks } from '../controls/guardDoubleClicks.ts'
import { keepFocusInDialogs } from '../controls/keepFocusInDialogs.ts'
import { keepTypingOutOfDialogs } from '../controls/keepTypingOutOfDialogs.ts'
import { returnFocusWhenEnabled } from '../controls/returnFocusWhenEnabled.ts'
import { NativeTextMenu } from '../textMenu/NativeTextMenu.tsx'
import { ToastRegion } from '../toast/ToastRegion.tsx'
import { ResolvedThemeContext } from './resolvedTheme.ts'
import { applySidebarGlassTint } from './sidebarGlass.ts'
import { useAppearanceSettings } from './useAppearanceSettings.ts'
import { useMediaQuery } from '../util/useMediaQuery.ts'
import { useWindowChrome } from './useWindowChrome.ts'

export interface AppProviderProps {
  children: ReactNode
  /** Whether the window shows its real content rather than a loading screen. */
  contentReady?: boolean
  /** Whether this window reports its appearance to the desktop shell. */
  syncWindowChrome?: boolean
}

/**
 * Wraps the content of every window. Provides the language, the theme, toasts, and the context menu for text.
 */
export function AppProvider({ children, contentReady = false, syncWindowChrome = true }: AppProviderProps) {
  const settings = useAppearanceSettings()
  const appearance = useTheme(settings, { contentReady, syncWindowChrome })
  useLocaleSetting(settings.locale)
  useEffect(guardDoubleClicks, [])
  useEffect(enterFieldBesideMenu, [])
  useEffect(keepFocusInDialogs, [])
  useEffect(keepTypingOutOfDialogs, [])
  useEffect(returnFocusWhenEnabled, [])
  return (
    <Language>
      <ResolvedThemeContext value={appearance}>
        <ToastRegion />
        {children}
        <AskedConfirmation />
        <NativeTextMenu />
      </ResolvedThemeContext>
    </Language>
  )
}

/** Sets the language for the component library's texts, dates and numbers, and for screen readers. */
function Language({ children }: { children: ReactNode }) {
  const locale = useActiveLocale()
  useEffect(() => {
    document.documentElement.lang = locale
  }, [locale])
  return <I18nProvider locale={locale}>{children}</I18nProvider>
}

function useLocaleSetting(locale: string) {
  useEffect(() => {
    dynamicActivate(resolveAppLocale(locale, readSystemLanguages())).catch((error: unknown) =>
      captureRendererException(error, { featureArea: 'i18n' }),
    )
  }, [locale])
}

function useTheme(
  settings: ReturnType<typeof useAppearanceSettings>,
  { contentReady, syncWindowChrome }: { contentReady: boolean; syncWindowChrome: boolean },
) {
  const { themeMode, themePreset, customThemes, sidebarTranslucency, sidebarGlassTint } = settings
  const prefersDark = useMediaQuery('(prefers-color-scheme: dark)')
  const prefersOpaque = useMediaQuery('(prefers-reduced-transparency: reduce)')
  const appearance = resolveThemeAppearance(themeMode, prefersDark)
  const isAllowed = isBrowserHost() || (!isRemoteHttpWebsocketTransport() && sidebarTranslucency)
  const hasGlass = contentReady && isAllowed && !prefersOpaque

  useEffect(() => {
    markTheme(document.documentElement, appearance, themePreset, customThemes)
    writeBootThemeCache(appearance, themePreset, customThemes)
  }, [appearance, themePreset, customThemes])

  useEffect(() => {
    document.documentElement.dataset.sidebarGlass = hasGlass ? 'on' : 'off'
  }, [hasGlass])

  // Tools that control the window from outside wait for the attribute `data-content-ready`.
  useEffect(() => {
    document.documentElement.toggleAttribute('data-content-ready', contentReady)
  }, [contentReady])

  // Must come after the theme, because it sends the colours that were just applied to the desktop shell.
  useWindowChrome({ appearance, materialEnabled: hasGlass, isSynced: syncWindowChrome })

  useEffect(() => {
    applySidebarGlassTint(document.documentElement, sidebarGlassTint[appearance], hasGlass)
  }, [appearance, hasGlass, sidebarGlassTint])
  return appearance
}
