import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'
import type { Appearance, WindowKind } from './appWindow.ts'
import { controlsOutOfReach } from './controlsOutOfReach.ts'
import {
  beginAnew,
  endUsed,
  type KeptWindows,
  type OpenWindow,
  openWindow,
  windowKey,
} from './keptWindows.ts'
import { nextFrames } from './nextFrames.ts'
import { englishView, showLanguage } from './showLanguage.ts'
import { ROOT } from './testBuild.ts'
import type { App, AppOptions } from './withApp.ts'

/**
 * A stop of the tour, which visits every screen of the product: the screen or state, and the steps that lead
 * to it from a new window.
 */
export type TourStop = AppOptions & {
  /** The kinds of windows in which this screen exists, by default all. */
  on?: WindowKind[]
  /**
   * Gives this screen its own test data and window. Needed if it changes data that other screens of the tour
   * show, such as a project's files, or if those change its data.
   */
  alone?: boolean
  /** Opens the screen. Must end by waiting for something that only this screen shows. */
  reach: (app: App) => Promise<unknown>
}

/** What a file in `tour/` exports as `stops`. */
export type TourStops = Record<string, TourStop>

const TOUR = join(ROOT, 'e2e', 'tour')

export const tourFolders = () => readdirSync(TOUR).flatMap((file) => /^(.+)\.tour\.ts$/.exec(file)?.[1] ?? [])

/** Returns the screens that one of the tour's files defines, each named `folder/stop`. */
export async function loadStops(folder: string): Promise<[name: string, stop: TourStop][]> {
  const { stops } = (await import(pathToFileURL(join(TOUR, `${folder}.tour.ts`)).href)) as {
    stops: TourStops
  }
  return Object.entries(stops).map(([name, stop]) => [`${folder}/${name}`, stop])
}

export const existsOn = ({ on }: TourStop, windowKind: WindowKind) => !on || on.includes(windowKind)

/**
 * Returns the windows in which the tour opens a screen by default: one wide window and the phone. Prefers the
 * browser to the desktop, since it opens faster.
 */
export function usualWindows(stop: TourStop): WindowKind[] {
  const kinds: WindowKind[] = [existsOn(stop, 'browser') ? 'browser' : 'desktop', 'phone']
  return kinds.filter((kind) => existsOn(stop, kind))
}

export type Visit = {
  pictures: string[]
  findings: string[]
  /** Why the screen could not be reached in a reused window, if that was tried. */
  obstacle?: string
}

/**
 * Errors that fail a screen of the tour without a retry in a new window. They are faults even if an earlier
 * screen in the same window has caused them.
 */
const NEVER_IN_ORDER = /^(Page error|Console error: Crash screen)/m

type Looks = {
  appearances?: Appearance[]
  languages?: string[]
  /** The tour has already checked the accessibility of these screens, so only take pictures. */
  isQuick?: boolean
  /** Windows that earlier screens of the tour have left open, and that later ones may reuse. */
  windows?: KeptWindows
}

/**
 * Opens a screen of the tour once, then takes pictures and checks the screen in each appearance, or in
 * each of the other languages.
 */
export async function walkStop(
  name: string,
  stop: TourStop,
  windowKind: WindowKind,
  { appearances = [], languages = [], ...looks }: Looks,
): Promise<Visit> {
  const place = join(ROOT, 'test-results', 'tour', `${name}.${windowKind}`)
  const path = (ending: string, language?: string) =>
    `${place}.${language ? `${language}.` : ''}${ending}.png`
  // Delete the pictures that the previous run took of this screen. If the screen can't be opened this time,
  // they would otherwise be mistaken for new ones.
  const endings = languages.length > 0 ? [] : [...appearances, 'low']
  for (const ending of [...endings, 'failed']) rmSync(path(ending), { force: true })

  async function visit({ app }: OpenWindow): Promise<Visit> {
    await stop.reach(app)
    const pictures: string[] = []
    const findings = new Set<string>()
    const photograph = async (language?: string) => {
      for (const appearance of appearances) {
        await app.setAppearance(appearance)
        pictures.push(await app.picture(path(appearance, language)))
        if (!language && !looks.isQuick)
          for (const finding of await seriousFindings(app.page)) findings.add(`axe ${finding}`)
      }
    }
    const english = languages.length > 0 && (await englishView(app.page))
    if (!english) {
      await photograph()
      if (!looks.isQuick) for (const finding of await checkReach(app, stop)) findings.add(finding)
      if (appearances.length > 0 && !stop.viewport) pictures.push(await app.picture(path('low')))
    } else
      for (const language of languages) {
        for (const finding of await showLanguage(app.page, language, english)) findings.add(finding)
        await photograph(language)
      }
    // `npm run tour` reports findings beside its pictures, but the tests fail on them.
    if (appearances.length === 0 && findings.size > 0) throw new Error([...findings].join('\n'))
    await app.settle({ code: false })
    const problems = app.takeProblems(stop.expectedErrors)
    if (problems.length > 0) throw new Error(problems.join('\n'))
    return { pictures, findings: [...findings] }
  }

  const windows = stop.alone || languages.length > 0 ? undefined : looks.windows
  const options = appOptions(stop, appearances)
  const world = windowKey(windowKind, options)
  let obstacle: string | undefined
  const used = windows?.take(world)
  if (used) {
    try {
      // Pictures must not show what earlier screens have left in the window, so replace the window.
      await beginAnew(used, { isNew: appearances.length > 0, viewport: stop.viewport })
      await stop.seed?.(used.app.world)
      const result = await visit(used)
      await windows?.keep(used)
      return result
    } catch (error) {
      // Something that earlier screens have left may be in the way, so try again in a new window.
      obstacle = (error as Error).message
      await endUsed(used)
      if (NEVER_IN_ORDER.test(obstacle)) throw error
    }
  }
  const own = await openWindow(windowKind, world, { ...options, failurePicture: path('failed') })
  try {
    const result = await visit(own)
    await (windows ? windows.keep(own) : own.end())
    return { ...result, ...(obstacle && { obstacle }) }
  } catch (error) {
    return own.end(error).then(() => Promise.reject(error as Error))
  }
}

const appOptions = (
  { on: _on, reach: _reach, alone: _alone, ...options }: TourStop,
  [appearance]: Appearance[],
): AppOptions => ({ appearance, loadsLate: true, isStill: true, ...options })

/** Orders the tour's screens so that as many as possible can reuse an open window. */
export function sharingWorlds<T extends { stop: TourStop; windowKind: WindowKind }>(visits: T[]): T[] {
  const worldFor = ({ stop, windowKind }: T) => windowKey(windowKind, appOptions(stop, []))
  const worlds = [...new Set(visits.map(worldFor))]
  const rank = (visit: T) => worlds.indexOf(worldFor(visit))
  return visits.toSorted((one, other) => rank(one) - rank(other))
}

/** The smallest windows in which everything must still fit, or scroll. */
const LOW_WINDOW = { width: 1152, height: 500 }
const LOW_PHONE = { width: 390, height: 664 }
const LONGEST_LAYOUT_MS = 10_000

/** Looks for controls that can't be pressed, first in the window as it is, and then in a low one. */
async function checkReach({ page, windowKind }: App, stop: TourStop): Promise<string[]> {
  const low = windowKind === 'phone' ? LOW_PHONE : LOW_WINDOW
  const findings: string[] = []
  for (const size of stop.viewport ? [undefined] : [undefined, low]) {
    if (size) await page.setViewportSize(size)
    await nextFrames(page)
    // Popups and lists can take some frames to adapt to the new size.
    const deadline = Date.now() + LONGEST_LAYOUT_MS
    let found = await page.evaluate(controlsOutOfReach)
    while (found.length > 0 && Date.now() < deadline) {
      await nextFrames(page)
      found = await page.evaluate(controlsOutOfReach)
    }
    findings.push(...found.map((one) => `${size ? `${size.width} × ${size.height}: ` : ''}${one}`))
  }
  return findings
}

const MOST_PLACES_TOLD = 3

/**
 * The UI kit's announcements for screen readers. The accessibility check skips them, because they may refer
 * to a button that is already gone.
 */
const ALREADY_SPOKEN = '[data-live-announcer]'

async function seriousFindings(page: Page): Promise<string[]> {
  const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')
  if (!(await page.evaluate(`'axe' in window`))) await page.evaluate(`${axe}; undefined`)
  const violations = await page.evaluate<AxeResults['violations']>(
    `axe.run({ exclude: ['${ALREADY_SPOKEN}'] }, { resultTypes: ['violations'], iframes: false, preload: false })
      .then((found) => found.violations)`,
  )
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, help, nodes }) => {
      const places = nodes
        .slice(0, MOST_PLACES_TOLD)
        .map(
          ({ html, any }) =>
            `\n  ${html.slice(0, 140)}${id === 'color-contrast' ? ` ${any[0]?.message}` : ''}`,
        )
      return `${id}: ${help} (${nodes.length})${places.join('')}`
    })
}
