/*
 * Measures the model menu with 2,000 models of 20 agents in a real browser, and how much code the modules for
 * these agents add to the client's start.
 */
import { gzipSync } from 'node:zlib'
import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import { ensureBrowser } from '../bin/browser.mjs'

/**
 * The first round is reported separately, and the other eight give the median.
 */
const ROUNDS = 9

const browser = await chromium.launch({ executablePath: await ensureBrowser() })
try {
  const page = await openMenuPage()
  const opens: number[] = []
  const letters: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    // The page puts the menu 500 pixels below its top, so this point lies on the menu's button.
    // Moving the menu there means changing the point here.
    opens.push(await time(page, 'pointerup', 2000, () => page.mouse.click(40, 514)))
    // Half of the models have a `z` in their names, so 1,000 of the 2,000 options stay.
    letters.push(await time(page, 'keydown', 1000, () => page.keyboard.press('z')))
    await page.keyboard.press('Escape')
    // Waits until the menu is gone, so that the next round opens it anew and doesn't find its old
    // options.
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
  console.log(`opening, to the painted rows: ${describe(opens)} (budget 50 ms)`)
  console.log(`a letter, to the painted rows: ${describe(letters)} (budget 50 ms)`)
} finally {
  await browser.close()
}

const added = await providerModulesCode()
const kilobytes = (bytes: number) => (bytes / 1000).toFixed(1)
console.log(
  `provider modules: ${kilobytes(added.length)} KB, ${kilobytes(gzipSync(added).length)} KB packed (budget 60 KB)`,
)

async function openMenuPage(): Promise<Page> {
  const input = fileURLToPath(new URL('modelMenuPage.tsx', import.meta.url))
  const output = await buildInMemory({ input, output: { entryFileNames: 'page.js' } })
  const styles = output
    .filter(({ fileName }) => fileName.endsWith('.css'))
    .map(({ fileName }) => `<link rel="stylesheet" href="/${fileName}">`)
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
  // Answers each request of the page from the build in memory, so nothing has to listen on
  // `localhost`. A path that isn't a built file, such as `/`, gets the HTML that loads the script
  // and the styles.
  await page.route('**', (route) => {
    const path = new URL(route.request().url()).pathname.slice(1)
    const file = output.find(({ fileName }) => fileName === path)
    if (!file)
      return route.fulfill({
        contentType: 'text/html',
        body: `<!doctype html><meta charset="utf-8">${styles.join('')}<body><script type="module" src="/page.js"></script>`,
      })
    if (file.type === 'chunk') return route.fulfill({ contentType: 'text/javascript', body: file.code })
    return route.fulfill({
      contentType: path.endsWith('.css') ? 'text/css' : undefined,
      body: Buffer.from(file.source),
    })
  })
  await page.goto('http://localhost/')
  await page.getByRole('button').waitFor()
  return page
}

/**
 * Starts waiting in the page before it acts, because the listener must be there when the event
 * comes. The promise is wrapped in an object: `evaluateHandle` would wait for a bare promise, and
 * `act` would not run.
 */
async function time(page: Page, type: string, count: number, act: () => Promise<void>): Promise<number> {
  const measuring = await page.evaluateHandle(
    (input) => ({ ms: timeUntilOptions(input.type, input.count) }),
    { type, count },
  )
  await act()
  return measuring.evaluate(({ ms }) => ms)
}

function describe([first = 0, ...later]: number[]): string {
  // Sorts a copy made by the destructuring, so the caller's array keeps its order. With eight
  // later rounds the index is 4, the fifth smallest time.
  const median = later.sort((a, b) => a - b)[later.length >> 1] ?? 0
  return `${first.toFixed(0)} ms the first time, then ${median.toFixed(0)} ms`
}

/**
 * Returns the code that the client loads only because of its modules for agents. Leaves out what the client's
 * start and its main window load anyway.
 */
async function providerModulesCode(): Promise<string> {
  const chunks = (await buildInMemory({})).filter((file) => file.type === 'chunk')
  const loadedBy = (...modules: string[]) => {
    const loaded = new Set(
      chunks.filter(({ moduleIds }) => moduleIds.some((id) => modules.some((name) => id.endsWith(name)))),
    )
    // A set's loop also visits entries that are added while it runs, so this follows imports of
    // imports. Adding a chunk again has no effect, so circular imports end too. `imports` lists
    // static imports only; code that a chunk loads later on demand isn't counted.
    for (const { imports } of loaded)
      for (const chunk of chunks) if (imports.includes(chunk.fileName)) loaded.add(chunk)
    return loaded
  }
  const anyway = loadedBy('/index.html', '/boot/start.tsx', '/MainWindowApp.tsx')
  // Counts whole chunks: one that the start also loads adds nothing, even if the provider modules
  // need it too.
  return [...loadedBy('/composer/providerModules.ts')]
    .flatMap((chunk) => (anyway.has(chunk) ? [] : chunk.code))
    .join('')
}

async function buildInMemory(rolldownOptions: Rolldown.RolldownOptions) {
  // With `write: false` the files are only returned. The path of the configuration is relative, so
  // the benchmark must run in the folder that contains it.
  const result = await build({
    configFile: 'vite.config.ts',
    logLevel: 'error',
    build: { write: false, rolldownOptions },
  })
  return (result as Rolldown.RolldownOutput).output
}
