import { spawn } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, Locator, Page } from 'playwright-core'
import { SCROLLER } from '../e2e/harness/conversationView.ts'
import { holdBrowser } from '../e2e/harness/sharedBrowser.ts'
import { WIDE, withApp } from '../e2e/harness/withApp.ts'
import { layAgent, npmSettings } from '../host/agents/real/layAgent.ts'
import { REAL_AGENTS } from '../host/agents/real/realAgents.ts'
import { freePort } from '../host/ports/freePort.ts'
import { endGroup, OWN_GROUP } from '../host/processGroup.ts'

/*
 * Compares Quorvane with OpenCode's own web page: the same agent, the same words from the same model, the
 * same browser. Runs only on request, because it downloads OpenCode.
 */

const WORDS = 500
const WORD_EVERY_MS = 10
/** How long the user takes to write a short message. The agent may already be started during this time. */
const WRITING_MS = 4000

/**
 * Defines `__name` in a page. Functions that tsx has compiled call it, even when they are sent into a page.
 */
const NAME_HELPER = 'globalThis.__name = (value) => value'

type Side = {
  /** Returns an address that also works in a browser without stored data, such as a pairing link. */
  link(): Promise<string>
  /** Opens an empty conversation. */
  open(): Promise<Page>
  field(page: Page): Locator
  conversation: string
  /**
   * `NAME=value` of an environment variable that only this product's processes have, so that their memory can
   * be measured.
   */
  mark: string
}

/** A part of the fake model's answer. Each @ is replaced with the time at which it is sent. */
const SECTION = `## What the shop sells

A paragraph @ with **strong words**, some \`code\` and @ a good deal of ordinary text @ to fill its lines with @ before

- one thing @ that is sold
- another thing, with \`Array<string>\` @ in it

| Name | Price | Place |
| --- | --- | --- |
| Rye | 4.20 | left |
| Spelt | 5.10 | right |

\`\`\`ts
export function price(name: string): number {
  return prices.get(name) ?? 0
}
\`\`\`

`
const words = SECTION.match(/\S+\s+/g)!
const ANSWER = Array.from({ length: WORDS }, (_, index) => words[index % words.length]!)
const TIMES = ANSWER.filter((word) => word.startsWith('@')).length

const model = await serveModel()
const openCode = REAL_AGENTS.find(({ kind }) => kind === 'opencode')!
const env = { ...npmSettings(), ...openCode.setUp(model.address).env }
const { browser, release } = await holdBrowser()

await withApp(
  'browser',
  {
    env: env as Record<string, string>,
    prepare: ({ home, bin }) => layAgent(openCode, { home, programs: bin, address: model.address }),
  },
  async (app) => {
    const { page, world } = app
    const ours = await measure({
      link: () => app.pairingLink(),
      async open() {
        await app.openDraft('bakery')
        await page.getByRole('button', { name: /^Model: stand-in/ }).waitFor()
        return page
      },
      field: (shown) => shown.locator('[data-quorvane-composer] [contenteditable=true]').first(),
      conversation: SCROLLER,
      mark: `HOME=${world.home}`,
    })
    await page.close()

    const port = await freePort()
    const address = `http://127.0.0.1:${port}`
    const cwd = world.projects.bakery.path
    const server = spawn('opencode', ['serve', '--port', `${port}`], {
      ...OWN_GROUP,
      cwd,
      env: { ...world.env, ...env, SIDE: 'theirs' },
      stdio: 'ignore',
    })
    const answers = () => fetch(address, { signal: AbortSignal.timeout(1000) }).catch(() => undefined)
    while (!(await answers())) await wait(50)
    // Make these requests before a page does, and read the whole answers: OpenCode caches the first answer
    // for good, even one that a closed page has cut off.
    for (const query of ['', `?${new URLSearchParams({ directory: cwd }).toString()}`])
      await (await fetch(`${address}/provider${query}`)).text()
    const context = await browser.newContext({ viewport: WIDE, locale: 'en-US' })
    const theirs = await measure({
      link: () => Promise.resolve(address),
      async open() {
        const query = new URLSearchParams({ directory: cwd }).toString()
        const headers = { 'content-type': 'application/json' }
        const created = await fetch(`${address}/session?${query}`, { method: 'POST', headers, body: '{}' })
        const { id } = (await created.json()) as { id: string }
        const opened = await context.newPage()
        await opened.addInitScript(NAME_HELPER)
        await opened.goto(`${address}/${Buffer.from(cwd).toString('base64url')}/session/${id}`)
        await opened.getByRole('button', { name: 'stand-in' }).waitFor()
        return opened
      },
      field: (shown) => shown.getByRole('textbox', { name: 'Prompt' }),
      conversation: '[aria-label="scrollable content"]',
      mark: 'SIDE=theirs',
    })
    endGroup(server)
    await context.close()

    const line = (...[what, ...figures]: string[]) =>
      console.log(what!.padEnd(50), ...figures.map((figure) => figure.padStart(9)))
    line('', 'OpenCode', 'Quorvane', 'ratio')
    for (const [what, figure] of Object.entries(theirs)) {
      const own = ours[what as keyof typeof ours]
      line(what, figure.toFixed(0), own.toFixed(0), (own / figure).toFixed(2))
    }
  },
)
release()
model.close()

async function measure({ link, open, field, conversation, mark }: Side) {
  const firstControl: number[] = []
  for (let run = 0; run < 5; run += 1) firstControl.push(await timeToFirstControl(browser, await link()))
  const page = await open()
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  const metric = async (name: string) => {
    const { metrics } = await session.send('Performance.getMetrics')
    return metrics.find((one) => one.name === name)!.value
  }

  /** Sends a message, and waits for the end of its answer. */
  async function ask(during?: () => Promise<{ sentAt: number; delays: number[]; firstAt: number }>) {
    await field(page).click()
    await page.keyboard.type('Tell me about the shop.', { delay: 20 })
    await wait(WRITING_MS)
    const ended = model.nextEnd()
    const watching = during?.()
    await wait(200)
    await page.keyboard.press('Enter')
    await ended
    const watched = await watching
    await wait(2000)
    return watched
  }
  const watch = () => page.evaluate(watchWords, { conversation, times: TIMES })

  await page.emulateMedia({ reducedMotion: 'reduce' })
  const first = (await ask(watch))!
  const still = (await ask(watch))!
  await page.emulateMedia({ reducedMotion: 'no-preference' })
  const moving = (await ask(watch))!
  await page.emulateMedia({ reducedMotion: 'reduce' })
  const before = await metric('TaskDuration')
  await ask()
  const busy = (await metric('TaskDuration')) - before
  await session.send('HeapProfiler.collectGarbage')
  return {
    'first control on the screen, ms': percentile(firstControl, 0.5),
    'first message to its answer, ms': first.firstAt - first.sentAt,
    'word to the screen, p50, ms': percentile(still.delays, 0.5),
    'word to the screen, p95, ms': percentile(still.delays, 0.95),
    'the same with motion, p50, ms': percentile(moving.delays, 0.5),
    'the same with motion, p95, ms': percentile(moving.delays, 0.95),
    "page's main thread for 100 words, ms": (busy * 1000 * 100) / WORDS,
    'script heap, MB': (await metric('JSHeapUsedSize')) / 1e6,
    'server, agent and page, MB': (await memoryOf(mark)) / 1e6,
  }
}

async function timeToFirstControl(visitedBy: Browser, link: string): Promise<number> {
  const context = await visitedBy.newContext({ viewport: WIDE, locale: 'en-US' })
  const page = await context.newPage()
  await page.addInitScript(NAME_HELPER)
  await page.addInitScript(() => {
    const look = () => {
      const controls = document.querySelectorAll<HTMLElement>(
        'button:enabled, a[href], input, [contenteditable]',
      )
      if ([...controls].some((control) => control.checkVisibility({ opacityProperty: true })))
        setTimeout(() => Object.assign(window, { firstControlAt: performance.now() }))
      else requestAnimationFrame(look)
    }
    requestAnimationFrame(look)
  })
  await page.goto(link)
  const at = await page.waitForFunction(() => (window as { firstControlAt?: number }).firstControlAt)
  const ms = (await at.jsonValue())!
  await context.close()
  return ms
}

/**
 * Runs in the page. Measures how long each word takes from the fake model to the screen. Words contain the
 * time at which they were sent.
 */
async function watchWords({ conversation, times }: { conversation: string; times: number }) {
  let sentAt = 0
  const note = ({ key, timeStamp }: KeyboardEvent) => {
    if (key === 'Enter') sentAt ||= performance.timeOrigin + timeStamp
  }
  addEventListener('keydown', note, { capture: true })
  const begin = Date.now()
  const seen = new Map<string, number>()
  let firstAt = 0
  while (seen.size < times) {
    await new Promise(requestAnimationFrame)
    // Wait until the browser has painted the frame.
    await new Promise((resolve) => setTimeout(resolve))
    const now = performance.timeOrigin + performance.now()
    const shown = document.querySelector(conversation)?.textContent.slice(-4000) ?? ''
    for (const [word, time] of shown.matchAll(/t(\d{13})/g))
      if (!seen.has(word) && Number(time) >= begin) {
        firstAt ||= now
        seen.set(word, now - Number(time))
      }
  }
  removeEventListener('keydown', note, { capture: true })
  return { sentAt, firstAt, delays: [...seen.values()] }
}

function percentile(values: number[], share: number): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length * share)]!
}

/**
 * Returns the memory of all pages and of all processes with this environment variable. Shared memory counts
 * once.
 */
async function memoryOf(mark: string): Promise<number> {
  const cdp = await browser.newBrowserCDPSession()
  const { processInfo } = await cdp.send('SystemInfo.getProcessInfo')
  const pages = processInfo.flatMap(({ type, id }) => (type === 'renderer' ? `${id}` : []))
  const servers = readdirSync('/proc').filter((pid) => {
    try {
      return /^\d+$/.test(pid) && readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(mark)
    } catch {
      return false // The process has ended meanwhile.
    }
  })
  return [...new Set([...pages, ...servers])].reduce((sum, pid) => {
    const [, kilobytes = 0] = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8')) ?? []
    return sum + Number(kilobytes) * 1024
  }, 0)
}

/** Starts a fake model that answers at the pace of a quick one, with typical Markdown. */
async function serveModel() {
  let onEnd: (() => void)[] = []
  const chunk = { id: 'answer', object: 'chat.completion.chunk', created: 1, model: 'stand-in' }
  const server = createServer((request, response) => {
    void text(request).then(async (body) => {
      if (!body) return response.writeHead(404).end()
      response.writeHead(200, { 'content-type': 'text/event-stream' })
      const send = (delta: object, rest?: object) =>
        response.write(`data: ${JSON.stringify({ ...chunk, choices: [{ index: 0, delta, ...rest }] })}\n\n`)
      // The agent also asks the model for a title, in a request without tools.
      const isAnswer = Boolean((JSON.parse(body) as { tools?: unknown }).tools)
      if (isAnswer) {
        for (const word of ANSWER) {
          send({ role: 'assistant', content: word.replace('@', () => `t${Date.now()}`) })
          await wait(WORD_EVERY_MS)
        }
      } else send({ role: 'assistant', content: 'About the shop' })
      send({}, { finish_reason: 'stop' })
      response.end('data: [DONE]\n\n')
      if (!isAnswer) return
      for (const end of onEnd) end()
      onEnd = []
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    nextEnd: () => new Promise<void>((resolve) => onEnd.push(resolve)),
    close: () => server.close().closeAllConnections(),
  }
}
