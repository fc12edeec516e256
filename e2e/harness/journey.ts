import { join } from 'node:path'
import { it } from 'vitest'
import type { WindowKind } from './appWindow.ts'
import { ROOT } from './testBuild.ts'
import { type App, type AppOptions, withApp } from './withApp.ts'

/**
 * Defines an end-to-end test with the real product. Opening a window costs half a minute of processor time,
 * so the test runs in only one of the kinds of windows in `on`: the browser if it is listed, else the first.
 * With `alwaysEverywhere` or QUORVANE_ALL_WINDOWS it runs in all of them.
 */
export function journey(
  name: string,
  {
    on = ['browser'],
    alwaysEverywhere,
    ...options
  }: AppOptions & { on?: WindowKind[]; alwaysEverywhere?: boolean },
  walk: (app: App) => Promise<void>,
): void {
  // Users' windows preload the code of all screens. Most tests save this work: only those that run everywhere
  // or use the client offline preload it by default.
  const loadsLate = !alwaysEverywhere && !options.offline
  const one: WindowKind[] = on.includes('browser') ? ['browser'] : on.slice(0, 1)
  for (const windowKind of alwaysEverywhere || process.env.QUORVANE_ALL_WINDOWS ? on : one) {
    const file = `${name.replaceAll(/\W+/g, '-').slice(0, 80)}.${windowKind}.png`
    const failurePicture = join(ROOT, 'test-results', 'journeys', file)
    it(`${name} (${windowKind})`, () => withApp(windowKind, { loadsLate, ...options, failurePicture }, walk))
  }
}
