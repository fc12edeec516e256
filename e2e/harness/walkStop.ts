import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'
import type { Appearance, Setting } from './appWindow.ts'
import { beginAnew, endUsed, type KeptWindows, type OpenWindow, openWindow, worldOf } from './keptWindows.ts'
import { englishView, showLanguage } from './showLanguage.ts'
import { ROOT } from './testBuild.ts'
import type { App, AppOptions } from './withApp.ts'

/** A screen or state worth looking at, and the way there from a window that has just opened. */
export type Stop = AppOptions & {
  /** Where it exists; everywhere unless told. */
  on?: Setting[]
  /** In a world and window that no other stop uses: it changes what they expect, such as the files of a project. */
  alone?: boolean
  /** Ends by waiting for something that only this screen shows. */
  reach: (app: App) => Promise<unknown>
}

/** What a file in `tour/` exports as `stops`. */
export type Stops = Record<string, Stop>

const TOUR = join(ROOT, 'e2e', 'tour')

export const tourFolders = () => readdirSync(TOUR).flatMap((file) => /^(.+)\.tour\.ts$/.exec(file)?.[1] ?? [])

/** A folder's stops, each named `folder/stop`. */
export async function loadStops(folder: string): Promise<[name: string, stop: Stop][]> {
  const { stops } = (await import(pathToFileURL(join(TOUR, `${folder}.tour.ts`)).href)) as { stops: Stops }
  return Object.entries(stops).map(([name, stop]) => [`${folder}/${name}`, stop])
}

export const existsOn = ({ on }: Stop, setting: Setting) => !on || on.includes(setting)

/** One wide window, and the phone. The browser stands in for the desktop where it can: it opens faster. */
export function usualSettings(stop: Stop): Setting[] {
  const settings: Setting[] = [existsOn(stop, 'browser') ? 'browser' : 'desktop', 'phone']
  return settings.filter((setting) => existsOn(stop, setting))
}

export type Visit = {
  pictures: string[]
  findings: string[]
  /** Why the stop could not be reached from where the last one had ended, if it was tried. */
  obstacle?: string
}

/** Whatever came before. */
const NEVER_IN_ORDER = /^(Page error|Console error: Crash screen)/m

type Looks = {
  appearances?: Appearance[]
  languages?: string[]
  /** Photographs only: the tour has examined these screens. */
  isQuick?: boolean
  /** Where the last window may be taken from, and left for the next stop. */
  windows?: KeptWindows
}

/** Reaches the stop once, then photographs and examines it in each appearance, or in each of other languages. */
export async function walkStop(
  name: string,
  stop: Stop,
  setting: Setting,
  { appearances = [], languages = [], ...looks }: Looks,
): Promise<Visit> {
  const place = join(ROOT, 'test-results', 'tour', `${name}.${setting}`)
  const path = (ending: string, language?: string) =>
    `${place}.${language ? `${language}.` : ''}${ending}.png`
  // An old picture would pass for a new one.
  const endings = languages.length > 0 ? [] : appearances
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
    if (!english) await photograph()
    else
      for (const language of languages) {
        for (const finding of await showLanguage(app.page, language, english)) findings.add(finding)
        await photograph(language)
      }
    await app.settle({ code: false })
    const problems = app.takeProblems(stop.expectedErrors)
    if (problems.length > 0) throw new Error(problems.join('\n'))
    return { pictures, findings: [...findings] }
  }

  const windows = stop.alone || languages.length > 0 ? undefined : looks.windows
  const options = optionsOf(stop, appearances)
  const world = worldOf(setting, options)
  let obstacle: string | undefined
  const used = windows?.take(world)
  if (used) {
    try {
      // Nobody wants what others left in a picture.
      await beginAnew(used, { isNew: appearances.length > 0, viewport: stop.viewport })
      await stop.seed?.(used.app.world)
      const result = await visit(used)
      await windows?.keep(used)
      return result
    } catch (error) {
      // What earlier stops have left may be in the way: a window of its own tells.
      obstacle = (error as Error).message
      await endUsed(used)
      if (NEVER_IN_ORDER.test(obstacle)) throw error
    }
  }
  const own = await openWindow(setting, world, { ...options, failurePicture: path('failed') })
  try {
    const result = await visit(own)
    await (windows ? windows.keep(own) : own.end())
    return { ...result, ...(obstacle && { obstacle }) }
  } catch (error) {
    return own.end(error).then(() => Promise.reject(error as Error))
  }
}

const optionsOf = (
  { on: _on, reach: _reach, alone: _alone, ...options }: Stop,
  [appearance]: Appearance[],
): AppOptions => ({ appearance, loadsLate: true, isStill: true, ...options })

/** In an order in which as many as possible find the window that they want open already. */
export function sharingWorlds<T extends { stop: Stop; setting: Setting }>(visits: T[]): T[] {
  const worldFor = ({ stop, setting }: T) => worldOf(setting, optionsOf(stop, []))
  const worlds = [...new Set(visits.map(worldFor))]
  const rank = (visit: T) => worlds.indexOf(worldFor(visit))
  return visits.toSorted((one, other) => rank(one) - rank(other))
}

const MOST_PLACES_TOLD = 3

/** The kit says here what was done; after some seconds its words name a button that may have gone. */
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
