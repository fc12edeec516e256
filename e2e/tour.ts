// npm run tour [folder | folder/stop | stop …]: photographs screens of the real product. See README.md.
import { spawnSync } from 'node:child_process'
import { parseArgs } from 'node:util'
import type { Appearance, WindowKind } from './harness/appWindow.ts'
import { holdBrowser } from './harness/sharedBrowser.ts'
import { ROOT, testBuild } from './harness/testBuild.ts'
import { keepWindows } from './harness/keptWindows.ts'
import {
  existsOn,
  loadStops,
  sharingWorlds,
  type TourStop,
  tourFolders,
  usualWindows,
  walkStop,
} from './harness/walkStop.ts'

const WINDOW_KINDS: WindowKind[] = ['desktop', 'browser', 'phone']
const APPEARANCES: Appearance[] = ['light', 'dark']
const FLAGS = [...WINDOW_KINDS, ...APPEARANCES, 'list', 'last-build']
const SIDE_BY_SIDE = 3

const { values: flags, positionals: names } = parseArgs({
  allowPositionals: true,
  options: Object.fromEntries<{ type: 'boolean' | 'string' }>([
    ...FLAGS.map((flag) => [flag, { type: 'boolean' }] as const),
    ['lang', { type: 'string' }],
  ]),
})
/** The languages to show. The tour opens each screen in English, and then switches its language. */
const languages = typeof flags.lang === 'string' ? flags.lang.split(',') : []
if (flags['last-build']) process.env.QUORVANE_LAST_BUILD = 'true'
// Give up on a step sooner than the tests do, because here it usually hangs due to a mistyped label.
process.env.QUORVANE_PATIENCE_MS ??= '15000'

// End the whole tour on these signals, on which Playwright only closes its browser.
for (const signal of ['SIGTERM', 'SIGHUP'] as const) process.once(signal, () => process.exit(1))

const stops = await chosenStops()
const visits = sharingWorlds(
  stops.flatMap(([name, stop]) => windowKindsOf(stop).map((windowKind) => ({ name, stop, windowKind }))),
)
if (visits.length === 0) fail(`No stop fits. The tour has: ${tourFolders().join(', ')}.`)
if (flags.list) console.log(stops.map(([name]) => name).join('\n'))
else await walk()

async function walk() {
  await testBuild().catch((error: Error) =>
    fail(`${error.message}\n--last-build takes the last that worked.`),
  )
  // Update the list of English texts first: none of them may appear in another language.
  if (languages.length > 0) spawnSync('npm', ['run', 'messages'], { cwd: ROOT })
  const { release } = await holdBrowser()
  const failed: string[] = []
  const queue = visits.values()
  const windows = keepWindows(SIDE_BY_SIDE)
  const walker = async () => {
    for (const { name, stop, windowKind } of queue) {
      try {
        const looks = { appearances: appearancesOn(windowKind), languages, windows }
        const { pictures, findings } = await walkStop(name, stop, windowKind, looks)
        tell(`✓ ${name} (${windowKind})`, [...pictures, ...findings])
      } catch (error) {
        failed.push(`${name} (${windowKind})`)
        tell(`✗ ${name} (${windowKind})`, [(error as Error).message])
      }
    }
  }
  await Promise.all(Array.from({ length: SIDE_BY_SIDE }, walker))
  await windows.close()
  release()
  console.log(`\n${visits.length - failed.length} of ${visits.length} reached.`)
  if (failed.length > 0) fail(`Failed: ${failed.join(', ')}`)
}

/** Returns the chosen screens. Loads only the files that are needed, and skips those that fail to load. */
async function chosenStops(): Promise<[string, TourStop][]> {
  const all = tourFolders()
  const named = names.map((name) => name.split('/')[0] ?? '')
  const folders = names.length > 0 && named.every((name) => all.includes(name)) ? [...new Set(named)] : all
  const loaded = await Promise.all(
    folders.map((folder) =>
      loadStops(folder).catch((error: Error) => {
        process.exitCode = 1
        tell(`✗ ${folder} does not load`, [error.message])
        return []
      }),
    ),
  )
  const isChosen = (stop: string) => names.some((name) => `/${stop}/`.includes(`/${name}/`))
  return loaded.flat().filter(([name]) => names.length === 0 || isChosen(name))
}

function windowKindsOf(stop: TourStop): WindowKind[] {
  const asked = WINDOW_KINDS.filter((windowKind) => flags[windowKind])
  return asked.length > 0 ? asked.filter((windowKind) => existsOn(stop, windowKind)) : usualWindows(stop)
}

function appearancesOn(windowKind: WindowKind): Appearance[] {
  const asked = APPEARANCES.filter((appearance) => flags[appearance])
  if (asked.length > 0) return asked
  if (languages.length > 0) return ['light']
  return windowKind === 'phone' ? ['dark'] : APPEARANCES
}

function tell(heading: string, lines: string[]) {
  console.log([heading, ...lines].join('\n').replaceAll('\n', '\n    '))
}

function fail(message: string): never {
  console.error(message)
  process.exit(1)
}
