import { join } from 'node:path'
import { it } from 'vitest'
import type { Setting } from './appWindow.ts'
import { ROOT } from './testBuild.ts'
import { type App, type AppOptions, withApp } from './withApp.ts'

/**
 * Defines an end-to-end test with the real product. Opening a window costs half a minute of processor time,
 * so the test runs in only one of the kinds of windows in `on`: the browser if it is listed, else the first.
 * With `alwaysEverywhere` or QUORVANE_ALL_SETTINGS it runs in all of them.
 */
export function journey(
  name: string,
  {
    on = ['browser'],
    alwaysEverywhere,
    ...options
  }: AppOptions & { on?: Setting[]; alwaysEverywhere?: boolean },
  walk: (app: App) => Promise<void>,
): void {
  // Tests that run everywhere or start offline preload the code of all screens, as users' windows do.
  const loadsLate = !alwaysEverywhere && !options.offline
  const one: Setting[] = on.includes('browser') ? ['browser'] : on.slice(0, 1)
  for (const setting of alwaysEverywhere || process.env.QUORVANE_ALL_SETTINGS ? on : one) {
    const file = `${name.replaceAll(/\W+/g, '-').slice(0, 80)}.${setting}.png`
    const failurePicture = join(ROOT, 'test-results', 'journeys', file)
    it(`${name} (${setting})`, () => withApp(setting, { loadsLate, ...options, failurePicture }, walk))
  }
}
