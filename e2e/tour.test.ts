import { afterAll, it } from 'vitest'
import { holdBrowser } from './harness/sharedBrowser.ts'
import { loadStops, tourFolders, usualSettings, walkStop } from './harness/walkStop.ts'

/* Every screen is opened once before a change lands. Pictures and findings are for `npm run tour`. */

const stops = (await Promise.all(tourFolders().map(loadStops))).flat()
afterAll((await holdBrowser()).release)

for (const [name, stop] of stops) {
  const [setting = 'browser'] = usualSettings(stop)
  it.concurrent(`reaches ${name} (${setting})`, () => walkStop(name, stop, setting, []))
}
