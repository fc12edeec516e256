// npx tsx e2e/widths.ts [folder | folder/stop …] [--only 390,700,820,keys]
// Visits the tour's stops in narrow windows, and with the keyboard only. See README.md.
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { parseArgs } from 'node:util'
import type { Locator } from 'playwright-core'
import type { WindowKind } from './harness/appWindow.ts'
import { keepWindows } from './harness/keptWindows.ts'
import { holdBrowser } from './harness/sharedBrowser.ts'
import { ROOT, testBuild } from './harness/testBuild.ts'
import {
  existsOn,
  loadStops,
  sharingWorlds,
  type TourStop,
  tourFolders,
  walkStop,
} from './harness/walkStop.ts'
import type { App } from './harness/withApp.ts'

/**
 * How to open the tour's screens: in which kind of window, and with which changes. Uses the first of these
 * kinds of windows in which the screen exists.
 */
type Way = { windowKinds: WindowKind[]; prepare(stop: TourStop): TourStop }

const inWindow = (width: number, height: number): Way => ({
  windowKinds: ['phone'],
  prepare: (stop) => ({
    ...stop,
    async reach(app) {
      await app.page.setViewportSize({ width, height })
      await stop.reach(app)
    },
  }),
})

const WAYS: Record<string, Way> = {
  390: inWindow(390, 844),
  700: inWindow(700, 900),
  820: {
    windowKinds: ['browser', 'desktop'],
    prepare: (stop) => ({
      ...stop,
      viewport: { width: 820, height: 1180 },
      // A wider sidebar would shrink to a column of icons, which lacks the names that the tour looks for.
      storage: { ...stop.storage, 'quorvane-sidebar-width': '240' },
    }),
  },
  keys: {
    windowKinds: ['browser'],
    prepare: (stop) => ({ ...stop, reach: (app) => stop.reach(withoutPointer(app)) }),
  },
}

const SIDE_BY_SIDE = 3
const ON_A_SHEET = 40
const LONGEST_LIST = 200
const SHEETS = join(ROOT, 'test-results', 'widths')

process.env.QUORVANE_PATIENCE_MS ??= '15000'
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { only: { type: 'string', default: Object.keys(WAYS).join() } },
})
await testBuild()
const { browser, release } = await holdBrowser()
const wanted = positionals.length > 0 ? positionals : tourFolders()
const folders = new Set(wanted.map((one) => one.split('/', 1)[0]!))
const stops = (await Promise.all([...folders].map(loadStops)))
  .flat()
  .filter(([name]) => wanted.some((one) => `${name}/`.startsWith(`${one}/`)))
const failures: string[] = []
for (const name of values.only.split(',')) await walk(name)
release()
console.log(failures.length > 0 ? `\nNot reached:\n${failures.join('\n')}` : '\nAll reached.')
process.exit(failures.length > 0 ? 1 : 0)

async function walk(wayName: string): Promise<void> {
  const way = WAYS[wayName]
  if (!way) throw new Error(`There is no ${wayName}, only ${Object.keys(WAYS).join(', ')}.`)
  const visits = sharingWorlds(
    stops.flatMap(([name, stop]) => {
      const windowKind = way.windowKinds.find((one) => existsOn(stop, one))
      return windowKind ? [{ name, stop: way.prepare(stop), windowKind }] : []
    }),
  )
  const pictures: string[] = []
  const queue = visits.values()
  const windows = keepWindows(SIDE_BY_SIDE)
  const walker = async () => {
    for (const { name, stop, windowKind } of queue) {
      try {
        const visit = await walkStop(`${name}@${wayName}`, stop, windowKind, {
          appearances: ['light', 'dark'],
          isQuick: true,
          windows,
        })
        pictures.push(...visit.pictures)
      } catch (error) {
        const [reason = ''] = (error as Error).message.split('\n')
        failures.push(`${name} (${wayName}): ${reason}`)
        console.log(`✗ ${failures.at(-1)}`)
        const picture = join(ROOT, 'test-results', 'tour', `${name}@${wayName}.${windowKind}.failed.png`)
        if (existsSync(picture)) pictures.push(picture)
      }
    }
  }
  await Promise.all(Array.from({ length: SIDE_BY_SIDE }, walker))
  await windows.close()
  pictures.sort()
  for (let from = 0; from < pictures.length; from += ON_A_SHEET)
    console.log(
      await drawSheet(`${wayName}-${from / ON_A_SHEET + 1}`, pictures.slice(from, from + ON_A_SHEET)),
    )
}

/** Puts many small pictures on one sheet, which shows layout faults at a glance. */
async function drawSheet(name: string, pictures: string[]): Promise<string> {
  mkdirSync(SHEETS, { recursive: true })
  const page = await browser.newPage({ viewport: { width: 2000, height: 1000 } })
  const figures = pictures.map((path) => {
    const label = basename(path).split('@')[0]
    const image = readFileSync(path).toString('base64')
    return `<figure><figcaption>${label}</figcaption><img src="data:image/png;base64,${image}"></figure>`
  })
  await page.setContent(`<style>
    body { margin: 0; display: flex; flex-wrap: wrap; align-content: start; gap: 6px; background: #777; font: 13px sans-serif }
    figure { margin: 0 } img { height: 420px; display: block }
  </style>${figures.join('')}`)
  const path = join(SHEETS, `${name}.png`)
  await page.screenshot({ path, fullPage: true })
  await page.close()
  return path
}

/**
 * Replaces clicks: `press` focuses the target, and then presses a key. Fails for targets that Tab and the
 * arrow keys can't reach.
 */
function withoutPointer(app: App): App {
  const { page } = app
  /** Chooses an option with the arrow keys, while the text field keeps the focus. */
  async function choose(option: Locator) {
    const isMarked = () =>
      option.evaluate(
        (element) =>
          element.closest('[role=option]')?.id ===
          document.activeElement?.getAttribute('aria-activedescendant'),
      )
    const liesAbove = await option.evaluate((element) => {
      const marked = document.getElementById(
        document.activeElement?.getAttribute('aria-activedescendant') ?? '',
      )
      return marked && marked.getBoundingClientRect().top > element.getBoundingClientRect().top
    })
    for (let steps = 0; !(await isMarked()); steps += 1) {
      if (steps > LONGEST_LIST) throw new Error('The arrows never come to this choice.')
      await page.keyboard.press(liesAbove ? 'ArrowUp' : 'ArrowDown')
    }
    await page.keyboard.press('Enter')
  }
  async function press(target: Locator) {
    await target.waitFor()
    // A disabled element can't get the focus, so wait until it is enabled. Ignore an error, which means that
    // the page has replaced the element: the code below looks it up again.
    const drawn = await target.elementHandle()
    await drawn?.waitForElementState('enabled').catch(() => undefined)
    const key = await target.evaluate((element) => {
      const list = element.closest('[role=option]')?.closest('[role=listbox]')
      const field = document.querySelector<HTMLElement>(
        `:is([role=combobox], [role=textbox])[aria-controls="${list?.id}"]`,
      )
      if (field) {
        field.focus()
        return 'ArrowDown'
      }
      const controls = 'a, button, input, textarea, summary, [contenteditable], [tabindex]'
      // Rows and labels can't get the focus themselves, so focus the first control in the row, or the label's
      // control.
      const control = element.matches('[role=group], li:not([tabindex])')
        ? element.querySelector<HTMLElement>(controls)
        : (element.closest('label')?.control ?? element.closest<HTMLElement>(controls))
      // In menus, lists and similar groups, Tab only reaches one element. Arrow keys lead to the others.
      const groups =
        '[role=menu], [role=listbox], [role=tablist], [role=radiogroup], [role=tree], [role=grid], [data-plan-line], [data-project-icon-cell]'
      if (!control || (control.tabIndex < 0 && !control.closest(groups)))
        throw new Error(`No key leads to ${element.outerHTML.slice(0, 120)}`)
      control.focus()
      if (control.matches('textarea, [contenteditable], input:not([type=checkbox], [type=radio])')) return
      return control.matches('input, [role=switch], [role=checkbox]') ? 'Space' : 'Enter'
    })
    if (key === 'ArrowDown') await choose(target)
    else if (key) await page.keyboard.press(key)
  }
  return {
    ...app,
    press,
    openThread: ({ title }) =>
      press(page.getByText(title, { exact: true }).filter({ visible: true }).first()),
    async send(text) {
      await (await app.enterComposer()).fill(text)
      await page.keyboard.press('Enter')
    },
  }
}
