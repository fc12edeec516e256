import type { BrowserContext, Page } from 'playwright-core'

/** Reports errors that users must never see: a crash screen, a page error, a console error. */
export async function watchProblems(context: BrowserContext, report: (problem: string) => void) {
  context.on('weberror', (event) => report(`Page error: ${event.error().stack || event.error().message}`))
  context.on('console', (message) => {
    if (message.type() === 'error') report(`Console error: ${message.text()} (${message.location().url})`)
  })
  const watchCrash = (page: Page) => page.on('crash', () => report('The browser lost the page.'))
  context.pages().forEach(watchCrash)
  context.on('page', watchCrash)
  await context.addInitScript(tellOfCrashScreen)
}

/**
 * Runs in the page. Reports a crash screen at once, since a reload may remove it before a test looks for it.
 */
function tellOfCrashScreen() {
  const observer = new MutationObserver(() => {
    const screen = document.querySelector('[data-renderer-crash-screen]')
    if (!screen) return
    observer.disconnect()
    console.error(`Crash screen: ${(screen.querySelector('pre') ?? screen).textContent}`)
  })
  observer.observe(document, { childList: true, subtree: true })
}
