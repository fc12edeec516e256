/*
 * Bundles the settings and the catalogue in memory, then loads them again and again, each time in
 * a fresh worker, so that no load finds modules left by an earlier one. The first load only
 * supplies the code cache for the others. After that, this process checks one sample message in
 * many short batches. Results are only printed, and a slow one does not change the exit code.
 */
import { Worker } from 'node:worker_threads'
import { build, type Rolldown } from 'vite'
import { ProcedureCatalogue } from '../renderer/contracts/procedures/catalogue.ts'

/*
 * Measures the catalogue with the schemas of all calls to the host: how long a window takes to load it at the
 * start, and to check a message. As in a window, the code is compiled and the settings are loaded before
 * that. Only the fastest run counts, since other programs can only slow a run down.
 */

const LOAD_LIMIT_MS = 5
const CHECK_LIMIT_US = 20

const modules = await bundle({
  settings: 'renderer/contracts/settings/sharedSettings.ts',
  catalogue: 'renderer/contracts/procedures/catalogue.ts',
})
let codeCache: Record<string, Uint8Array> = {}
const loads: number[] = []
// Run 0 starts with an empty cache and is not counted, which leaves 20 timed loads. A missing time
// becomes `NaN`, which makes the minimum `NaN` too and so prints as too slow instead of passing
// unnoticed.
for (let run = 0; run <= 20; run++) {
  const result = await loadOnce()
  if (run === 0) codeCache = result.codeCache
  else loads.push(result.times['catalogue.cjs'] ?? Number.NaN)
}
report('load the whole catalogue', Math.min(...loads), 'ms', LOAD_LIMIT_MS)

const message = {
  threadId: 'thread-1',
  prompt: 'Look at @src/app.ts and tell me why the first test fails.',
  segments: [
    { kind: 'text', content: 'Look at ' },
    { kind: 'file', path: 'src/app.ts' },
    { kind: 'text', content: ' and tell me why the first test fails.' },
  ],
  config: { model: 'large', effort: 'high', mode: 'agent', approvalPolicy: 'ask' },
  userMessageItemId: 'user-5b8c7f0e-0c1d-4a57-9d5d-0a3f3c1f7a11',
} satisfies Parameters<typeof ProcedureCatalogue.sendThreadInput.parseArgs>[0]
const check = () => ProcedureCatalogue.sendThreadInput.parseArgs(message)
// One call outside the timings, so that work done only on a first call is not in them.
check()
/**
 * Makes 50 batches of 200 calls, since a single call is too short to time well. A batch of 2 ms,
 * for example, means 10 µs per call.
 */
const checks = Array.from({ length: 50 }, () => microsecondsPerCall(check, 200))
report('check the payload of sendThreadInput', Math.min(...checks), 'µs', CHECK_LIMIT_US)

async function bundle(input: Record<string, string>): Promise<Record<string, string>> {
  const { output } = (await build({
    configFile: false,
    logLevel: 'error',
    build: {
      ssr: true,
      write: false,
      minify: true,
      rolldownOptions: {
        input,
        external: ['zod'],
        output: { format: 'cjs', entryFileNames: '[name].cjs', chunkFileNames: '[name].cjs' },
      },
    },
  })) as Rolldown.RolldownOutput
  // Only code chunks have `code`; other output is dropped. The keys are file names, such as the
  // `catalogue.cjs` that the timing loop looks up.
  return Object.fromEntries(output.flatMap((file) => ('code' in file ? [[file.fileName, file.code]] : [])))
}

function loadOnce() {
  return new Promise<{ times: Record<string, number>; codeCache: Record<string, Uint8Array> }>(
    (resolve, reject) => {
      const worker = new Worker(new URL('./loadFromCodeCache.mjs', import.meta.url), {
        workerData: { modules, codeCache, requests: ['zod', './settings.cjs', './catalogue.cjs'] },
      })
      worker.once('message', resolve)
      worker.once('error', reject)
    },
  )
}

function microsecondsPerCall(call: () => unknown, calls: number): number {
  const start = performance.now()
  for (let done = 0; done < calls; done++) call()
  return ((performance.now() - start) * 1000) / calls
}

function report(what: string, value: number, unit: string, limit: number): void {
  const verdict = value < limit ? '' : '  too slow'
  console.log(`  ${what.padEnd(42)} ${value.toFixed(2).padStart(7)} ${unit}  (under ${limit})${verdict}`)
}
