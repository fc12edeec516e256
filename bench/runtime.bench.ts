/*
 * Measures how long a window takes to read a host's messages, in a worker and on the page itself. This needs
 * a real browser: only there, copying a worker's result to the page takes as long as it does for users.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { chromium } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import { ensureBrowser } from '../bin/browser.mjs'
import type { Measurement } from './runtimePage.ts'

const files = await buildPage()
const server = createServer(({ url = '/' }, response) => {
  const script = files.get(url)
  response.setHeader('content-type', script ? 'text/javascript' : 'text/html')
  response.end(script ?? '<!doctype html><script type="module" src="/page.js"></script>')
})
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
const browser = await chromium.launch({ executablePath: await ensureBrowser() })
try {
  const page = await browser.newPage()
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
  const measurements = await page.evaluate(() => globalThis.measureRuntime())
  for (const measurement of measurements) console.log(describe(measurement))
} finally {
  await browser.close()
  server.close()
}

async function buildPage(): Promise<Map<string, string>> {
  const { output } = (await build({
    configFile: false,
    logLevel: 'error',
    build: {
      write: false,
      target: 'es2023',
      rolldownOptions: { input: 'bench/runtimePage.ts', output: { entryFileNames: 'page.js' } },
    },
  })) as Rolldown.RolldownOutput
  return new Map(
    output.map((file) => [
      `/${file.fileName}`,
      'code' in file ? file.code : Buffer.from(file.source).toString(),
    ]),
  )
}

function describe({ name, place, ms, frames, longestBlockMs }: Measurement): string {
  const speed = frames
    ? `${Math.round((frames / ms) * 1000).toLocaleString('en')} frames/s`
    : `${ms.toFixed(0)} ms`
  return `${name} ${place}: ${speed}, longest block of the page ${longestBlockMs.toFixed(0)} ms`
}
