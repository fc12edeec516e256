#!/usr/bin/env node
// npm test: runs everything that must pass before a change lands. `check`,
// `logic`, `ui` or `e2e` runs one kind alone.
import { mkdtempSync, openSync, readFileSync, rmSync, writeFileSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { ensureBrowser } from './browser.mjs'
import { ensurePrograms, findHeadlessBrowser } from './programs.mjs'
import { ensureInstalled, requireNode, root, run, runTool } from './tools.mjs'

requireNode()
ensureInstalled()

const UNUSED = ['--production', '--include', 'files,exports', '--no-config-hints']
const MESSAGE_LENGTH = 1500
/** Each run has its own folder, since several may go on at once. */
const LOGS = mkdtempSync(join(tmpdir(), 'quorvane-test-'))
process.once('exit', () => rmSync(LOGS, { recursive: true, force: true }))
const totals = { passed: 0, failed: 0 }
/** Failures are printed again at the end, because some logs only keep the last lines. */
const failures = []
/** Tests that failed first, and passed at the second try. */
const triedAgain = []

async function check(output) {
  const steps = [
    ['Types', 'tsc', ['-p', '.'], 'mend the lines above'],
    ['Lint', 'oxlint', ['--type-aware', '--deny-warnings', '--quiet'], 'npx oxlint --type-aware --fix'],
    ['Format', 'oxfmt', ['--check'], 'npm run format'],
    ['Unused code', 'knip', UNUSED, 'call it from the product, or remove it'],
  ]
  for (const [name, tool, args, fix] of steps) {
    const code = await runTool(tool, args, {}, output)
    if (code !== 0) return problem(`${name}: ${fix}`, output)
  }
  if ((await run(process.execPath, ['bin/messages.mjs', 'check'], {}, output)) !== 0)
    return problem('Messages: see above', output)
  return true
}

function problem(text, output = process.stderr.fd) {
  writeSync(output, `\n${text}\n`)
  return false
}

/**
 * Runs the tests of one kind. If their browser crashes, runs the files that this left out once more, as is
 * done with failed tests (`vitest.config.ts`).
 */
async function tests(project, output) {
  const browser = {
    ui: () => findHeadlessBrowser() ?? ensureBrowser(),
    e2e: ensureBrowser,
  }[project]
  // Build machines often set NODE_ENV to "production", where React lacks functions that tests need.
  const env = { NODE_ENV: 'test', ...(browser && { CHROMIUM_PATH: await browser() }) }
  const run = await runVitest(project, env, output)
  if (!browser || run.leftOut.length === 0) return count(project, run)

  // Errors that name no file are those of the crash. They only count if it happens again.
  const errors = run.errors.filter(({ file }) => file)
  const isGood = count(project, { ...run, errors, leftOut: [], code: 0 })
  const files = `${run.leftOut.length} files that were left out because the browser crashed`
  writeSync(output ?? process.stdout.fd, `\nTrying again: ${files}\n`)
  const finished = run.results.map(({ file }) => `--exclude=${pathOf(file)}`)
  const isGoodNow = count(project, await runVitest(project, env, output, finished))
  if (isGoodNow) triedAgain.push(`${project}: ${files}`)
  return isGood && isGoodNow
}

async function runVitest(project, env, output, options = []) {
  const record = join(LOGS, `${project}.jsonl`)
  writeFileSync(record, '')
  const projects =
    project === 'logic'
      ? ['--project=logic', '--project=zones', '--project=programs', '--project=ownModules']
      : [`--project=${project}`]
  const args = [
    'run',
    ...projects,
    '--reporter=default',
    '--reporter=./bin/runRecord.mjs',
    ...rest,
    ...options,
  ]
  const code = await runTool('vitest', args, { ...env, QUORVANE_RUN_RECORD: record }, output)
  const entries = readFileSync(record, 'utf8').trim().split('\n').filter(Boolean).map(JSON.parse)
  const { files = [] } = entries.find((entry) => entry.files) ?? {}
  const { errors = [], isCancelled = false } = entries.find((entry) => entry.errors) ?? {}
  const results = entries.filter((entry) => entry.file)
  const finished = new Set(results.map(({ file }) => file))
  // A run that was cancelled, for instance by `--bail`, leaves out files on purpose.
  const leftOut = isCancelled ? [] : files.filter((file) => !finished.has(file))
  return { code, errors, results, leftOut }
}

/** Adds the results of a run to those that are printed at the end. Returns whether all is well. */
function count(project, { code, errors, results, leftOut }) {
  const all = results.flatMap(({ file, tests }) => tests.map((test) => ({ file, ...test })))
  const [passed, failed] = ['passed', 'failed'].map((state) => all.filter((test) => test.state === state))
  totals.passed += passed.length
  totals.failed += failed.length
  // Of the passed tests, only those that failed at the first try have an error.
  triedAgain.push(...passed.filter(({ error }) => error).map(describeTest))
  const found = [
    ...failed.map(describeTest),
    ...results
      .filter(({ state, tests }) => state === 'failed' && tests.every((test) => test.state !== 'failed'))
      .map(({ file, error }) => `${pathOf(file)}\n${error}`),
    ...errors.map(({ text }) => `${project}, outside of any test\n${text.slice(0, MESSAGE_LENGTH)}`),
  ]
  if (leftOut.length > 0)
    found.push(`${project}, files that weren't finished:\n${leftOut.map(pathOf).join('\n')}`)
  if (code !== 0 && found.length === 0) found.push(`${project}: ended with ${code}`)
  failures.push(...found)
  return found.length === 0
}

const pathOf = (file) => relative(root, file).replaceAll('\\', '/')

const describeTest = ({ file, name, error = '' }) =>
  `${pathOf(file)}: ${name}\n${error.slice(0, MESSAGE_LENGTH)}`

/** Runs all kinds of tests, several at once, because no kind keeps all cores busy. */
async function all() {
  // Install the browser first, because an installation must not run at the same time as tests or another
  // installation.
  await ensureBrowser()
  const areGood = []
  /** Starts `work`, and returns a function that waits for its end and prints its output in one piece. */
  const inBackground = (name, work) => {
    const log = join(LOGS, `${name}.log`)
    const ended = work(openSync(log, 'w'))
    return async () => {
      const isGood = await ended
      areGood.push(isGood)
      const text = readFileSync(log, 'utf8')
      process.stdout.write(text)
      if (name !== 'check' || isGood) return
      failures.push(`check\n${text.slice(-MESSAGE_LENGTH)}`)
      totals.failed += 1
    }
  }
  const checked = inBackground('check', check)
  const components = inBackground('ui', (output) => tests('ui', output))
  // Report success even if this build fails, because the end-to-end tests then report the failure.
  const prepared = inBackground('prepare', (output) =>
    runTool('tsx', ['e2e/harness/prepare.ts'], {}, output).then(() => true),
  )
  areGood.push(await tests('logic'))
  await checked()
  await prepared()
  // The component tests only keep one core busy, so they may still run beside the end-to-end tests.
  areGood.push(await tests('e2e'))
  await components()
  return areGood.every(Boolean)
}

/**
 * Checks that the client shows every word of a message. Uses the documents of all installed packages as
 * messages. The logic tests only use a few of them.
 */
function texts() {
  process.env.QUORVANE_ALL_TEXTS = '1'
  rest.push('everyWord')
  return tests('logic')
}

const kinds = { check, texts, logic: () => tests('logic'), ui: () => tests('ui'), e2e: () => tests('e2e') }
const [kind, ...rest] = process.argv.slice(2)
if (kind && !kinds[kind]) {
  console.error(`Unknown kind of test: ${kind}. There are ${Object.keys(kinds).join(', ')}.`)
  process.exit(1)
}
if (kind !== 'check') ensurePrograms()
const good = await (kind ? kinds[kind] : all)()
for (const test of triedAgain) console.log(`\nTried again, then passed: ${test}`)
for (const failure of failures) console.log(`\nFailed: ${failure}`)
if (kind !== 'check') console.log(`\n${totals.passed} passed, ${totals.failed} failed`)
process.exit(good ? 0 : 1)
