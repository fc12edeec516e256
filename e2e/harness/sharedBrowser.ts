import { type Browser, chromium } from 'playwright-core'
import { ensureBrowser } from '../../bin/browser.mjs'
import { findHeadlessBrowser } from '../../bin/programs.mjs'

const UNWANTED_FEATURES = [
  // For each window, even a headless one, Chromium loads pages of its own that cost as much as our client.
  'WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup,InitialWebUI,PreloadTopChromeWebUI',
  // Kept ready for a next window, which most tests never open.
  'SpareRendererForSitePerProcess',
  // The switch replaces Playwright's, so those of its list that matter here are named again.
  'AvoidUnnecessaryBeforeUnloadCheckSync,DestroyProfileOnBrowserClose,HttpsUpgrades,PaintHolding',
  'MediaRouter,OptimizationHints,NetworkTimeServiceQuerying,PreconnectToSearch,AimEnabled,LensOverlay',
]
const args = [
  // No test's page lives long enough to win back what it costs to make its code faster. Benchmarks measure what users have.
  // What a browser's processes tell each other is a tenth of a window's work, so here it has fewer of them.
  ...(process.env.QUORVANE_AS_SHIPPED
    ? []
    : ['--js-flags=--no-opt --no-maglev', '--in-process-gpu', '--enable-features=NetworkServiceInProcess2']),
  `--disable-features=${UNWANTED_FEATURES.join()}`,
  // A name for this machine that no browser takes for its own.
  '--host-resolver-rules=MAP lan.test 127.0.0.1',
]

type Held = { browser: Browser; release(): void }

/**
 * Among tests the next journey is about to come, and a start costs as much as a window. Those of the desktop, which bring
 * a browser of their own, may take minutes in between.
 */
const LINGERS_MS = process.env.VITEST ? 300_000 : 0

/** One browser for all windows of this process. It ends once nobody has used it for a while. */
function shareBrowser(findProgram: () => string | Promise<string>): () => Promise<Held> {
  let launched: Promise<Browser> | undefined
  let users = 0
  let closing: NodeJS.Timeout | undefined

  async function start() {
    return chromium.launch({ executablePath: await findProgram(), args })
  }

  function launch(): Promise<Browser> {
    const launching = start()
    const forget = () => {
      if (launched === launching) launched = undefined
    }
    // Should it crash, who comes next gets a new one.
    launching.then((browser) => browser.once('disconnected', forget), forget)
    return launching
  }

  return async () => {
    users += 1
    clearTimeout(closing)
    const browser = await (launched ??= launch())
    return {
      browser,
      release() {
        users -= 1
        if (users > 0) return
        closing = setTimeout(() => {
          const last = launched
          launched = undefined
          void last?.then((idle) => idle.close())
        }, LINGERS_MS)
      },
    }
  }
}

export const holdBrowser = shareBrowser(() => findHeadlessBrowser() ?? ensureBrowser())
/** For what the headless build lacks, such as notifications. */
export const holdWholeBrowser = shareBrowser(ensureBrowser)
