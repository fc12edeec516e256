import { join } from 'node:path'
import { it } from 'vitest'
import type { Setting } from './appWindow.ts'
import { ROOT } from './testBuild.ts'
import { type App, type AppOptions, withApp } from './withApp.ts'

/** A test that goes through the real product, once in each setting that `on` names. */
export function journey(
  name: string,
  { on = ['browser'], ...options }: AppOptions & { on?: Setting[] },
  walk: (app: App) => Promise<void>,
): void {
  for (const setting of on) {
    const file = `${name.replaceAll(/\W+/g, '-').slice(0, 80)}.${setting}.png`
    const failurePicture = join(ROOT, 'test-results', 'journeys', file)
    it(`${name} (${setting})`, () => withApp(setting, { ...options, failurePicture }, walk))
  }
}
