import type { Locator } from 'playwright-core'
import type { ThreadName, World } from '../world/world.ts'
import type { Setting } from './appWindow.ts'
import { nextFrames } from './nextFrames.ts'
import { type App, type AppOptions, WIDE, withApp } from './withApp.ts'

/** An open window with its host and world. */
export type OpenWindow = {
  /** What it was opened with. Equal ones are as good as each other. */
  world: string
  app: App
  /** Those that were there before any stop came. */
  threads: string[]
  /** Ends all that was started. An error comes back with a picture, and what the window and its host said. */
  end(error?: unknown): Promise<void>
}

/** Who walks on gives up early, and goes from a window of its own. */
const WALKING_ON_MS = 10_000
const MOST_ESCAPES = 6

type Opening = AppOptions & { failurePicture: string }

/** Functions are told apart by identity: stops that share one share what it makes. */
const functionNames = new Map<unknown, string>()
function nameOf(_key: string, value: unknown): unknown {
  if (value instanceof RegExp) return value.source
  if (typeof value !== 'function') return value
  if (!functionNames.has(value)) functionNames.set(value, `function ${functionNames.size}`)
  return functionNames.get(value)
}

/** Two stops with the same text can be visited in one window: the rest of what they want can be had there. */
export function worldOf(
  setting: Setting,
  { seed: _seed, viewport: _viewport, expectedErrors: _errors, ...options }: AppOptions,
): string {
  return JSON.stringify([setting, options], nameOf)
}

export async function openWindow(setting: Setting, world: string, options: Opening): Promise<OpenWindow> {
  let threads: string[] = []
  let finish: (error?: unknown) => void = () => undefined
  const finished = new Promise<void>((resolve, reject) => {
    finish = (error) => (error === undefined ? resolve() : reject(error as Error))
  })
  return new Promise((resolve, reject) => {
    const seed = async (place: World) => {
      threads = await threadsOf(place)
      await options.seed?.(place)
    }
    const ended = withApp(setting, { ...options, seed }, (app) => {
      const end = (error?: unknown) => {
        finish(error)
        return ended
      }
      resolve({ world, app, threads, end })
      return finished
    })
    ended.catch(reject)
  })
}

/**
 * Opening a world, its host and a window costs many times what a stop does there. So each window waits for the next
 * stop that wants the same world; of those that wait, the `most` that were used last stay open.
 */
export function keepWindows(most: number) {
  const kept: OpenWindow[] = []
  return {
    /** One that wants `beginAnew`. */
    take(world: string): OpenWindow | undefined {
      const index = kept.findLastIndex((one) => one.world === world)
      return index < 0 ? undefined : kept.splice(index, 1)[0]
    },

    async keep(window: OpenWindow): Promise<void> {
      kept.push(window)
      if (kept.length > most) await endUsed(kept.shift()!)
    },

    async close(): Promise<void> {
      await Promise.all(kept.splice(0).map(endUsed))
    },
  }
}

/** Its stops have answered for it: what it says now is no fault of the next one. */
export async function endUsed(window: OpenWindow): Promise<void> {
  window.app.takeProblems()
  await window.end().catch(() => undefined)
}

type Beginning = { isNew: boolean; viewport?: typeof WIDE | undefined }

export type KeptWindows = ReturnType<typeof keepWindows>

/** Leads a used window to its first screen, or replaces it by another one, as a new user finds it. */
export async function beginAnew(window: OpenWindow, { isNew, viewport = WIDE }: Beginning): Promise<void> {
  const { app } = window
  if (isNew || app.setting === 'phone') {
    if (app.setting === 'desktop') throw new Error('The desktop has one main window.')
    const next = await app.openAnother(app.setting)
    await app.page.context().close()
    window.app = { ...app, ...next }
  } else await goHome(app)
  if (app.setting !== 'phone') await window.app.page.setViewportSize(viewport)
  await removeOtherThreads(window)
  window.app.takeProblems()
}

async function goHome({ page, press }: App): Promise<void> {
  page.setDefaultTimeout(WALKING_ON_MS)
  const title = page.getByRole('button', { name: 'Quorvane', exact: true }).first()
  // Dialogs, menus and settings lie over it, some of them over others.
  for (let left = MOST_ESCAPES; left > 0 && !(await isInReach(title)); left -= 1) {
    await page.keyboard.press('Escape')
    await nextFrames(page)
  }
  const panels = page.getByRole('button', { name: /^Close (panel|editor|review)$/ }).filter({ visible: true })
  for (let open = await panels.count(); open > 0; open = await panels.count()) {
    await press(panels.first())
    // On its way out it would be pressed again, and that press would wait for one that never comes.
    await panels.nth(open - 1).waitFor({ state: 'hidden' })
  }
  await press(title)
  await page.getByText('Recent threads').waitFor()
}

const isInReach = (target: Locator) =>
  target.evaluateAll(([element]) => {
    if (!element || document.querySelector('[role=dialog], [role=alertdialog], [role=menu]')) return false
    const { x, y, width, height } = element.getBoundingClientRect()
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2))
  })

const threadsOf = async ({ client }: World) =>
  (await client.get<{ threads: ThreadName[] }>('/api/snapshot')).threads.map(({ id }) => id)

async function removeOtherThreads({ app: { world }, threads }: OpenWindow): Promise<void> {
  for (const id of await threadsOf(world))
    if (!threads.includes(id)) await world.command({ id, title: '' }, { kind: 'delete' })
}
