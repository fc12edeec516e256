import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import type { CDPSession } from 'playwright-core'
import { watchTerminalScreen } from '../e2e/harness/openTerminal.ts'
import { randomNumbers } from '../e2e/harness/randomNumbers.ts'
import { type App, withApp } from '../e2e/harness/withApp.ts'
import { expireAccessToken } from '../e2e/steps/connection.ts'
import { openThreadTool } from '../e2e/steps/files.ts'
import type { ThreadName } from '../e2e/world/world.ts'
import { TestRequestError } from '../host/testing/testClient.ts'
import type { ThreadPromptIndex } from '../renderer/contracts/records/threads/historyPages.ts'
import type { ThreadSnapshot } from '../renderer/contracts/records/threads/threadSnapshot.ts'
import { hireRealAgents, practiceCrew } from './soakCrew.ts'

/*
 * Does an hour's work in a few minutes: twelve threads, with terminals and panels that are opened and
 * closed, and tokens that are renewed. During the first half, the host is killed again and again. No
 * acknowledged message may get lost or appear twice, and during the second half, the window and the host
 * must not grow. Runs only on request.
 */

const MINUTES = Number(process.env.QUORVANE_MINUTES ?? 4)
const SEED = Number(process.env.QUORVANE_SEED ?? 1)
/** Whether to use three real agents instead of the practice agent. This takes ten times the memory. */
const IS_REAL = process.env.QUORVANE_REAL_AGENTS === '1'
const THREADS = 12
const KILLS_PER_TASK = 0.2
const SENDS = /\/api\/threads\/(?:start|[^/]+\/send)$/
const IDLE_MS = 20_000
/**
 * How many times larger each value may be after the second half of the run. Some growth is normal, because
 * the conversations get longer.
 */
const MAY_GROW = {
  'MB of script memory': 1.25,
  'DOM nodes': 1.25,
  'event listeners': 1.1,
  'MB of host memory': 1.3,
  'open files of the host': 1.1,
  processes: 1,
}

const crew = IS_REAL ? await hireRealAgents(['claude', 'codex', 'opencode']) : practiceCrew

await withApp(
  'browser',
  {
    env: { SHELL: '/bin/bash', ...crew.env },
    prepare: crew.prepare,
    expectedErrors: [/Failed to load resource|WebSocket connection/],
    failurePicture: 'test-results/soak.png',
  },
  async (app) => {
    const { page, world } = app
    const random = randomNumbers(SEED)
    const anyOf = <T>(choices: readonly T[]) => choices[Math.floor(random() * choices.length)]!
    const threads: ThreadName[] = []
    await crew.settleIn?.(world)
    for (let number = 1; number <= THREADS; number += 1) {
      const title = `Thread ${number}`
      const thread = await world.addThread({ title, prompt: 'Begin', ...crew.choose(number) })
      // Name the thread as a user would. Otherwise, its agent would rename it.
      await world.command(thread, { kind: 'rename', title })
      threads.push(thread)
    }
    const ledger = keepLedger(app, threads)
    const tasks = Object.entries(await dailyTasks(app, ledger, () => anyOf(threads)))
    const counts: Record<string, number> = {}
    const count = (name: string) => (counts[name] = (counts[name] ?? 0) + 1)

    async function work(minutes: number, mayKill: boolean): Promise<void> {
      const end = Date.now() + minutes * 60_000
      while (Date.now() < end) {
        const [name, run] = anyOf(tasks)
        count(name)
        // A task may fail while the host is away. The next one starts afresh, as a user would.
        const task = mayKill ? run().catch(() => count('broken off')) : run()
        if (mayKill && random() < KILLS_PER_TASK) {
          count('kills')
          await wait(random() * 400)
          await app.restartHost(() => wait(random() * 3000), 'SIGKILL')
        }
        await task
        if (mayKill) await leaveScreens(app)
      }
      await ledger.settle()
      await leaveScreens(app)
      // Both halves of the run must end with the same conversations in memory, so that they can be compared.
      // So open all of them in the same order, and end with two that haven't changed.
      const { long, rough } = world.threads
      for (const thread of [...threads, long, rough]) await app.openThread(thread)
      for (const { id } of threads) await world.client.post(`/api/threads/${id}/close`)
    }

    // Run each task once before measuring memory. Its first run loads code, which would otherwise look like a
    // leak.
    for (const [, run] of tasks) await run()
    await work(MINUTES / 2, true)
    const session = await page.context().newCDPSession(page)
    await session.send('Performance.enable')
    const before = await measure(session, world.home)
    await work(MINUTES / 2, false)
    const after = await measure(session, world.home)

    console.log(Object.entries(counts).flat().join(' '))
    report('messages lost or doubled', (await ledger.findFaults()).length, 0)
    for (const [name, growth] of Object.entries(MAY_GROW) as [keyof Sizes, number][])
      report(`${name} (${before[name].toFixed(0)} before)`, after[name], before[name] * growth + 1)

    const idle = async (read: () => Promise<number> | number) => {
      const begun = await read()
      await wait(IDLE_MS)
      return (((await read()) - begun) * 100_000) / IDLE_MS
    }
    // Remove the focus: a blinking caret costs the browser more than everything that we do while idle.
    await page.evaluate(() => document.activeElement instanceof HTMLElement && document.activeElement.blur())
    await wait(10_000)
    const [ofPage, ofHost] = await Promise.all([
      idle(() => pageSeconds(session)),
      idle(() => hostSeconds(world.home)),
    ])
    report('idle window, % of a core', ofPage, 1)
    report('idle host, % of a core', ofHost, 1)
  },
)
await crew.leave?.()

type Ledger = ReturnType<typeof keepLedger>

/** Records the acknowledged messages, and compares them with those that the host has. */
function keepLedger({ world }: App, threads: readonly ThreadName[]) {
  const acknowledged: { thread: ThreadName; word: string }[] = []
  const newMessage = (thread: ThreadName) => {
    const word = `word-${randomUUID()}`
    return { word, prompt: crew.task(threads.indexOf(thread) + 1, word) }
  }
  return {
    newMessage,
    note: (thread: ThreadName, word: string) => void acknowledged.push({ thread, word }),

    /** Sends a message. Like a window, this repeats the same command until the host answers. */
    async send(thread: ThreadName): Promise<void> {
      const { word, prompt } = newMessage(thread)
      const commandId = randomUUID()
      for (;;) {
        try {
          const { config } = await world.readThread(thread)
          await world.client.post(`/api/threads/${thread.id}/send`, { prompt, config }, { commandId })
          return void acknowledged.push({ thread, word })
        } catch (error) {
          // The thread's agent isn't running, and only a window would start it. Skip the message.
          if (error instanceof TestRequestError && error.code === 'thread_session_not_live') return
          if (error instanceof TestRequestError) throw error
          await wait(100)
        }
      }
    },

    async settle(): Promise<void> {
      for (const thread of threads)
        await world.waitForThread(thread, ({ status }) => !['working', 'starting'].includes(status))
    },

    async findFaults(): Promise<string[]> {
      const faults: string[] = []
      for (const { id, title } of threads) {
        const { prompts } = await world.client.get<ThreadPromptIndex>(`/api/threads/${id}/history/prompts`)
        // Include the queue: after a kill, queued messages wait there until the user resumes it.
        const { followUpQueue } = await world.client.get<ThreadSnapshot>(`/api/threads/${id}/history`)
        const texts = [
          ...prompts.map(({ text }) => text),
          ...(followUpQueue?.items ?? []).map(({ prompt }) => prompt),
        ]
        for (const { thread, word } of acknowledged) {
          const times = texts.filter((text) => text.startsWith(word)).length
          if (times !== (thread.id === id ? 1 : 0)) faults.push(`${word} stands ${times} times in ${title}.`)
        }
      }
      console.log(`${acknowledged.length} messages acknowledged`)
      for (const fault of faults) console.log(fault)
      return faults
    },
  }
}

async function dailyTasks(app: App, ledger: Ledger, anyThread: () => ThreadName) {
  const { page, press } = app
  const { screen, run } = await watchTerminalScreen(app)
  const composer = page.getByRole('textbox', { name: 'Message' }).filter({ visible: true }).first()
  async function open(): Promise<ThreadName> {
    const thread = anyThread()
    await app.openThread(thread)
    // Wait until this thread is shown. Otherwise, the next steps could find elements in the previous thread's
    // pane, which stays in the page but is about to be hidden.
    await page
      .getByRole('heading', { name: thread.title, exact: true })
      .filter({ visible: true })
      .first()
      .waitFor()
    await composer.waitFor()
    return thread
  }
  async function openPanels(): Promise<void> {
    await open()
    for (const tool of ['Changes', 'Files', 'Notes']) {
      await openThreadTool(app, tool)
      await press(page.getByRole('button', { name: 'Close panel' }))
    }
  }
  return {
    'sent elsewhere': () => ledger.send(anyThread()),
    async 'sent here'() {
      const thread = await open()
      const { word, prompt } = ledger.newMessage(thread)
      const answer = page.waitForResponse(
        (response) =>
          response.ok() && SENDS.test(response.url()) && !!response.request().postData()?.includes(word),
      )
      await Promise.all([answer, app.send(prompt)])
      ledger.note(thread, word)
      await page.locator('[data-chat-virtual-row]').getByText(word).first().waitFor()
    },
    async terminals() {
      await open()
      await page.keyboard.press('Control+`')
      await run('echo shell-$((6 * 7))')
      // Limit the wait: if the host is killed, its shell ends, too, and never runs the command.
      const end = Date.now() + 60_000
      while (!(await screen()).includes('shell-42')) {
        if (Date.now() > end) throw new Error('The shell does not answer.')
        await wait(100)
      }
      await run('exit')
      await page.locator('[data-terminal-id]').waitFor({ state: 'detached' })
    },
    panels: openPanels,
    async settings() {
      await press(page.getByRole('button', { name: 'Settings', exact: true }).first())
      for (const name of ['Appearance', 'MCP servers', 'Shortcuts'])
        await press(
          page
            .locator(':not([inert] *)')
            .and(page.getByRole('button', { name, exact: true }))
            .first(),
        )
      await press(page.getByRole('button', { name: 'Back to app' }))
    },
    async searches() {
      await page.keyboard.press('Control+K')
      await page.getByRole('combobox', { name: 'Search' }).fill('thread')
      await page.getByRole('option').first().waitFor()
      await page.keyboard.press('Escape')
    },
    async 'tokens renewed'() {
      const renewed = page.waitForResponse('**/oauth/token')
      await expireAccessToken(app)
      // Open panels, because the page only renews its token when it sends a request. Opening a thread may
      // send none, if the thread was open before.
      await Promise.all([renewed, openPanels()]).finally(() => page.unroute('**/api/**'))
    },
  }
}

/** Closes the screens that a failed task has left open. */
async function leaveScreens({ page, press }: App): Promise<void> {
  const back = page.getByRole('button', { name: 'Back to app' })
  // Ignore a failed press, because the settings may be closing already.
  if (await back.isVisible()) await press(back, { timeout: 5000 }).catch(() => undefined)
  while (await page.getByRole('dialog').filter({ visible: true }).count()) await page.keyboard.press('Escape')
  // When the host is killed, its shells end but their terminals stay open, so close these, too.
  const terminal = page.locator('[data-terminal-id]').filter({ visible: true })
  while (await terminal.count())
    await press(page.getByRole('button', { name: /^Close (bakery|panel)$/ }).first())
}

type Sizes = Record<keyof typeof MAY_GROW, number>

async function measure(page: CDPSession, home: string): Promise<Sizes> {
  await wait(5000)
  for (let round = 0; round < 3; round += 1) await page.send('HeapProfiler.collectGarbage')
  const { usedSize } = await page.send('Runtime.getHeapUsage')
  const { nodes, jsEventListeners } = await page.send('Memory.getDOMCounters')
  const [, kilobytes] = /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${hostPid(home)}/status`, 'utf8')) ?? []
  return {
    'MB of script memory': usedSize / 1e6,
    'DOM nodes': nodes,
    'event listeners': jsEventListeners,
    'MB of host memory': Number(kilobytes) / 1000,
    'open files of the host': readdirSync(`/proc/${hostPid(home)}/fd`).length,
    processes: processesOf(home).length,
  }
}

async function pageSeconds(page: CDPSession): Promise<number> {
  const { metrics } = await page.send('Performance.getMetrics')
  return metrics.find(({ name }) => name === 'ThreadTime')!.value
}

function hostSeconds(home: string): number {
  const fields = readFileSync(`/proc/${hostPid(home)}/stat`, 'utf8')
    .split(') ')[1]!
    .split(' ')
  return (Number(fields[11]) + Number(fields[12])) / 100
}

function hostPid(home: string): string {
  return processesOf(home).find(({ command }) => command.includes('hostProgram'))!.pid
}

/** Returns all processes that were started for this test, even by hosts that have ended. */
function processesOf(home: string): { pid: string; command: string }[] {
  return readdirSync('/proc').flatMap((pid) => {
    if (!/^\d+$/.test(pid)) return []
    try {
      const isOurs = readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(`HOME=${home}`)
      return isOurs
        ? { pid, command: readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ') }
        : []
    } catch {
      return [] // The process has just ended.
    }
  })
}

function report(name: string, value: number, most: number): void {
  console.log(`${name}: ${value.toFixed(value < 10 ? 1 : 0)} (at most ${most.toFixed(0)})`)
  if (value > most) process.exitCode = 1
}
