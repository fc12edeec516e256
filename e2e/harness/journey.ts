import { join } from 'node:path'
import { it } from 'vitest'
import type { Setting } from './appWindow.ts'
import { ROOT } from './testBuild.ts'
import { type App, type AppOptions, withApp } from './withApp.ts'

/**
 * A test that goes through the real product. Opening a window costs half a minute of processor time, so of the settings
 * that `on` names it takes one, the browser if it can; all with `alwaysEverywhere`, or when QUORVANE_ALL_SETTINGS is set.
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
  // The few that go everywhere or start without a host have the code of all screens ahead, as users do.
  const loadsLate = !alwaysEverywhere && !options.offline
  const one: Setting[] = on.includes('browser') ? ['browser'] : on.slice(0, 1)
  for (const setting of alwaysEverywhere || process.env.QUORVANE_ALL_SETTINGS ? on : one) {
    const file = `${name.replaceAll(/\W+/g, '-').slice(0, 80)}.${setting}.png`
    const failurePicture = join(ROOT, 'test-results', 'journeys', file)
    it(`${name} (${setting})`, () => withApp(setting, { loadsLate, ...options, failurePicture }, walk))
  }
}
