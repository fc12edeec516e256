/*
 * Sets up the document, connects the folders, and then loads and draws the window. Failures arrive
 * from the window's error events, from React's root and from the start-up promise. All but the
 * errors that React merely reports are first checked for a stale build, which reloads the page
 * instead. What remains ends in a toast or on the crash screen, and `phase` decides which of them
 * may still be drawn.
 */
import { createRoot, type ErrorInfo, type Root } from 'react-dom/client'
import { initCrashReporting, captureRendererException } from '../frame/telemetry/crashReporting.ts'
import { bootstrapAppLocaleFromCache } from '../frame/text/bootstrapAppLocaleFromCache.ts'
import { i18n } from '../frame/text/i18n.ts'
import { webAppInstallOffer } from '../frame/util/webAppInstallOffer.ts'
import { readBridge } from '../runtime/bridge.ts'
import { loadWindowRoot } from '../shell/windows/loadWindowRoot.ts'
import { applyStoredAppTheme } from '../theme/applyAppTheme.ts'
import { buildCrashReport, type CrashReport } from './crashReport.ts'
import { copyAsWritten } from '../frame/util/copyAsWritten.ts'
import { CrashScreen } from './CrashScreen.tsx'
import { trackKeyboardUse } from '../frame/util/keyboardUse.ts'
import { trackKeyboardNavigation } from './keyboardNavigation.ts'
import { appName } from './productName.ts'
import { RendererErrorBoundary } from './RendererErrorBoundary.tsx'
import { stopIdleCaretBlink } from './stopIdleCaretBlink.ts'
import { recoverFromStaleBuild } from './staleBuild.ts'
import { startFolders } from './startFolders.ts'
import { showUncaughtFailure } from './showUncaughtFailure.ts'
import { trackWindowAttention } from './windowAttention.ts'
import { watchWindowErrors } from './windowErrors.ts'

/*
 * Prepares the document and renders the window's interface. Everything happens while this module is
 * evaluated, after the entry module has installed the client runtime.
 */

trackWindowAttention()
stopIdleCaretBlink()
copyAsWritten()
/**
 * Without a bridge, the optional reads below fall back to values for a plain browser page.
 */
const bridge = readBridge()
document.title = appName(bridge?.channel)
initCrashReporting()
trackKeyboardNavigation()
trackKeyboardUse()
webAppInstallOffer.watch()
// These become the attributes `data-platform`, `data-client-host` and `data-window-kind`, which
// exist before anything is drawn.
Object.assign(document.documentElement.dataset, {
  platform: bridge?.platform ?? 'unknown',
  clientHost: globalThis.quorvaneHost ? 'desktop-shell' : 'browser',
  windowKind: bridge?.windowKind ?? 'main',
})
applyStoredAppTheme()
// Must come before `renderApp`, because the interface uses the functions that are set here.
startFolders()

const container = document.getElementById('root')
if (!container) throw new Error('Root element not found.')

/**
 * The state of the interface, which only gets worse: after a crash, the app never replaces the crash screen,
 * and a crash screen that has failed isn't shown again.
 */
let phase: 'running' | 'crashed' | 'crash screen failed' = 'running'

watchWindowErrors(({ kind, thrown, source }) => {
  if (recoverFromStaleBuild(thrown)) return
  const report = buildCrashReport(kind, thrown, { source })
  // An empty container means that nothing has been drawn yet, so a toast would have no interface
  // around it. After a crash, the newest report replaces the one on the crash screen.
  if (phase === 'running' && container.hasChildNodes()) showUncaughtFailure(report)
  else showCrash(report)
})

/**
 * Errors that a boundary caught or that React recovered from are only reported, since something is
 * still drawn for them.
 */
const root: Root = createRoot(container, {
  onCaughtError: reportRenderError,
  onRecoverableError: reportRenderError,
  onUncaughtError(error, info) {
    reportRenderError(error, info)
    // In this phase the crash screen is what was drawn, so it has failed itself. Set the phase
    // first: `showCrash` then returns at once, and the two can't trigger each other endlessly. The
    // first uncaught error moves `running` to `crashed`, the second one to the final phase.
    if (phase === 'crashed') phase = 'crash screen failed'
    if (!recoverFromStaleBuild(error)) showCrash(buildCrashReport('render', error, info))
  },
})

// Catches whatever fails before the first drawing, such as a module that doesn't load.
renderApp().catch((error: unknown) => {
  if (recoverFromStaleBuild(error)) return
  showCrash(buildCrashReport('bootstrap', error))
  captureRendererException(error, { featureArea: 'renderer' })
})

async function renderApp() {
  // These don't depend on each other, so they load together. The cached language has to be there
  // before the first drawing.
  const [App] = await Promise.all([
    loadWindowRoot(),
    import('../composer/providerModules.ts'),
    bootstrapAppLocaleFromCache(),
  ])
  const { initializeClientDraftRecovery, watchUnsavedDrafts } = await import('./draftRecovery.ts')
  watchUnsavedDrafts()
  // Drawing waits for the recovery, so the interface doesn't start before the drafts are settled.
  await initializeClientDraftRecovery()
  const draw = () => {
    // A change of language after a crash must not draw the app over the crash screen.
    if (phase !== 'running') return
    root.render(
      <RendererErrorBoundary>
        <App />
      </RendererErrorBoundary>,
    )
  }
  draw()
  // Texts are looked up while rendering, so a new language only needs another render, without remounting.
  i18n.on('change', draw)
}

function reportRenderError(error: unknown, { componentStack }: ErrorInfo) {
  captureRendererException(error, { featureArea: 'render' }, componentStack?.trim())
}

function showCrash(report: CrashReport) {
  if (phase === 'crash screen failed') return
  // Set before rendering, so that an error in the crash screen is recognized as its own.
  phase = 'crashed'
  root.render(<CrashScreen report={report} />)
}
