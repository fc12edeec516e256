import type { BrowserContext, Page } from 'playwright-core'

/** Reports what no user may meet: a crash screen, a page error, a console error. */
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

/** Runs in the page, so that a crash screen counts even if a reload takes it away. */
function tellOfCrashScreen() {
  const observer = new MutationObserver(() => {
    const screen = document.querySelector('[data-renderer-crash-screen]')
    if (!screen) return
    observer.disconnect()
    console.error(`Crash screen: ${(screen.querySelector('pre') ?? screen).textContent}`)
  })
  observer.observe(document, { childList: true, subtree: true })
}
