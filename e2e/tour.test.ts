/*
 * Turns each stop of the tour into a test that passes once its screen is reached. The stops load
 * before the tests are declared, because each test is named after one. The tests run concurrently
 * and share one browser and a set of kept windows, which are closed after the last test.
 */
import { afterAll, it } from 'vitest'
import { keepWindows } from './harness/keptWindows.ts'
import { holdBrowser } from './harness/sharedBrowser.ts'
import { loadStops, sharingWorlds, tourFolders, usualWindows, walkStop } from './harness/walkStop.ts'

/* Opens every screen that `npm run tour` visits. Only that command takes pictures and reports findings. */

const SIDE_BY_SIDE = 2
const stops = (await Promise.all(tourFolders().map(loadStops))).flat()
const { release } = await holdBrowser()
const windows = keepWindows(SIDE_BY_SIDE)
const obstacles: string[] = []

afterAll(async () => {
  await windows.close()
  // Comes after the windows have closed, since they need the browser.
  release()
  if (obstacles.length > 0) console.log(`Reached from windows of their own:\n${obstacles.join('\n')}`)
})

const visits = stops.map(([name, stop]) => ({ name, stop, windowKind: usualWindows(stop)[0] ?? 'browser' }))
for (const { name, stop, windowKind } of sharingWorlds(visits)) {
  it.concurrent(`opens the screen ${name} in a ${windowKind} window`, async () => {
    const { obstacle } = await walkStop(name, stop, windowKind, { windows })
    if (obstacle) obstacles.push(`${name}: ${obstacle.split('\n')[0]}`)
  })
}
