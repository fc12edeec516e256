import type { Locator } from 'playwright-core'
import type { ThreadName, World } from '../world/world.ts'
import type { WindowKind } from './appWindow.ts'
import { nextFrames } from './nextFrames.ts'
import { type App, type AppOptions, WIDE, withApp } from './withApp.ts'

/** An open window with its own host and test data. */
export type OpenWindow = {
  /** The window's options as text, from `windowKey`. Windows with the same text are interchangeable. */
  world: string
  app: App
  /** Ids of the threads in the prepared test data. Screens of the tour may have added more threads. */
  threads: string[]
  /**
   * Closes the window and its host. Rejects with the given error, if any, extended by a picture and the logs.
   */
  end(error?: unknown): Promise<void>
}

/**
 * The timeout of each step in a reused window. It is short, because a screen that can't be reached in a
 * reused window is retried in a new one.
 */
const WALKING_ON_MS = 10_000
const MOST_ESCAPES = 6

type Opening = AppOptions & { failurePicture: string }

/**
 * Gives each function in the options of windows a number, so that options can be compared as text. Screens of
 * the tour only share a window if their options use the same functions.
 */
const functionNames = new Map<unknown, string>()
function nameOf(_key: string, value: unknown): unknown {
  if (value instanceof RegExp) return value.source
  if (typeof value !== 'function') return value
  if (!functionNames.has(value)) functionNames.set(value, `function ${functionNames.size}`)
  return functionNames.get(value)
}

/**
 * Describes a window's options as text. If two screens of the tour have the same text, they can share a
 * window. Options that can still be applied to an open window are left out.
 */
export function windowKey(
  windowKind: WindowKind,
  { seed: _seed, viewport: _viewport, expectedErrors: _errors, ...options }: AppOptions,
): string {
  return JSON.stringify([windowKind, options], nameOf)
}

export async function openWindow(
  windowKind: WindowKind,
  world: string,
  options: Opening,
): Promise<OpenWindow> {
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
    const ended = withApp(windowKind, { ...options, seed }, (app) => {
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
 * Keeps windows open, so that the tour can show later screens with the same options in them. Starting a host
 * and opening a window takes many times as long as visiting a screen. Of the unused windows, only the `most`
 * that were used last stay open.
 */
export function keepWindows(most: number) {
  const kept: OpenWindow[] = []
  return {
    /** Returns an unused window with these options, if any. The caller has to reset it with `beginAnew`. */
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

/** Closes a window and ignores its errors, because they were already checked after each screen. */
export async function endUsed(window: OpenWindow): Promise<void> {
  window.app.takeProblems()
  await window.end().catch(() => undefined)
}

type Beginning = { isNew: boolean; viewport?: typeof WIDE | undefined }

export type KeptWindows = ReturnType<typeof keepWindows>

/** Brings a used window back to its first screen, or opens a new one in its place. */
export async function beginAnew(window: OpenWindow, { isNew, viewport = WIDE }: Beginning): Promise<void> {
  const { app } = window
  if (isNew || app.windowKind === 'phone') {
    if (app.windowKind === 'desktop') throw new Error('The desktop has one main window.')
    const next = await app.openAnother(app.windowKind)
    await app.page.context().close()
    window.app = { ...app, ...next }
  } else await goHome(app)
  if (app.windowKind !== 'phone') await window.app.page.setViewportSize(viewport)
  await removeOtherThreads(window)
  window.app.takeProblems()
}

async function goHome({ page, press }: App): Promise<void> {
  page.setDefaultTimeout(WALKING_ON_MS)
  const title = page.getByRole('button', { name: 'Quorvane', exact: true }).first()
  // Dialogs, menus and settings may cover the title, several at a time, so press Escape until they are
  // closed.
  for (let left = MOST_ESCAPES; left > 0 && !(await isInReach(title)); left -= 1) {
    await page.keyboard.press('Escape')
    await nextFrames(page)
  }
  const panels = page.getByRole('button', { name: /^Close (panel|editor|review)$/ }).filter({ visible: true })
  for (let open = await panels.count(); open > 0; open = await panels.count()) {
    await press(panels.first())
    // Wait until the panel has closed. Otherwise, the loop would find and press its button again.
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
