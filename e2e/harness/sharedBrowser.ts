import { type Browser, chromium } from 'playwright-core'
import { ensureBrowser } from '../../bin/browser.mjs'
import { findHeadlessBrowser } from '../../bin/programs.mjs'

const UNWANTED_FEATURES = [
  // Disable Chromium's own pages, such as the address bar's popup. Chromium loads them for each window, even
  // a headless one, which costs as much as loading our client.
  'WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup,InitialWebUI,PreloadTopChromeWebUI',
  // Disable the spare process for the next page, because most tests open only one page.
  'SpareRendererForSitePerProcess',
  // `--disable-features` replaces Playwright's own list, so repeat its entries that matter here.
  'AvoidUnnecessaryBeforeUnloadCheckSync,DestroyProfileOnBrowserClose,HttpsUpgrades,PaintHolding',
  'MediaRouter,OptimizationHints,NetworkTimeServiceQuerying,PreconnectToSearch,AimEnabled,LensOverlay',
]
const args = [
  // Don't optimize JavaScript, since no test's page lives long enough for that to pay off. And
  // use fewer processes, since the messages between them are a tenth of a window's work.
  // Benchmarks keep the defaults that users have.
  ...(process.env.QUORVANE_AS_SHIPPED
    ? []
    : ['--js-flags=--no-opt --no-maglev', '--in-process-gpu', '--enable-features=NetworkServiceInProcess2']),
  `--disable-features=${UNWANTED_FEATURES.join()}`,
  // A name for this machine that browsers don't treat as loopback.
  '--host-resolver-rules=MAP lan.test 127.0.0.1',
]

type Held = { browser: Browser; release(): void }

/**
 * How long an unused browser stays open. Starting one costs as much as opening a window, and the next test
 * that needs it may only come after minutes of desktop tests, which use another browser.
 */
const LINGERS_MS = process.env.VITEST ? 300_000 : 0

/** Shares one browser among all windows of this process, and closes it after LINGERS_MS without use. */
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
    // After a crash, the next caller gets a new browser.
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
/** The complete browser, for features that the headless build lacks, such as notifications. */
export const holdWholeBrowser = shareBrowser(ensureBrowser)
