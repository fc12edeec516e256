#!/usr/bin/env node
// npm test: runs everything that must pass before a change lands. `check`,
// `logic`, `ui` or `e2e` runs one kind alone.
import { mkdtempSync, openSync, readFileSync, rmSync, writeSync } from 'node:fs'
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

async function tests(project, output) {
  const browser = {
    ui: () => findHeadlessBrowser() ?? ensureBrowser(),
    e2e: ensureBrowser,
  }[project]
  const stray = join(LOGS, `${project}-stray.json`)
  // Build machines often set NODE_ENV to "production", where React lacks functions that tests need.
  const env = {
    NODE_ENV: 'test',
    QUORVANE_STRAY_ERRORS: stray,
    ...(browser && { CHROMIUM_PATH: await browser() }),
  }
  const report = join(LOGS, `${project}.json`)
  const reporters = ['default', 'json', './bin/strayErrors.mjs'].map((name) => `--reporter=${name}`)
  const projects =
    project === 'logic'
      ? ['--project=logic', '--project=zones', '--project=programs', '--project=ownModules']
      : [`--project=${project}`]
  const args = ['run', ...projects, ...reporters, `--outputFile.json=${report}`, ...rest]
  const code = await runTool('vitest', args, env, output)
  try {
    const result = JSON.parse(readFileSync(report, 'utf8'))
    totals.passed += result.numPassedTests
    totals.failed += result.numFailedTests
    failures.push(...result.testResults.flatMap(failuresOfFile))
    triedAgain.push(...result.testResults.flatMap((file) => describeTests(file, 'passed')))
    const errors = JSON.parse(readFileSync(stray, 'utf8'))
    failures.push(
      ...errors.map((error) => `${project}, outside of any test\n${error.slice(0, MESSAGE_LENGTH)}`),
    )
    if (code !== 0 && result.success && errors.length === 0) failures.push(`${project}: ended with ${code}`)
  } catch {
    failures.push(`${project}: the tests ended without a report`)
    return false
  }
  return code === 0
}

function failuresOfFile({ name, status, message, assertionResults }) {
  const file = relative(root, name)
  const isWholeFile = status === 'failed' && assertionResults.every((test) => test.status !== 'failed')
  return isWholeFile ? [`${file}\n${message}`] : describeTests({ name, assertionResults }, 'failed')
}

/**
 * Describes the tests with this status. Of the passed tests, only includes those that failed at the first
 * try.
 */
function describeTests({ name, assertionResults }, status) {
  return assertionResults
    .filter((test) => test.status === status && (status === 'failed' || test.failureMessages.length > 0))
    .map((test) => {
      const message = (test.failureMessages[0] ?? '').slice(0, MESSAGE_LENGTH)
      return `${relative(root, name)}: ${test.fullName}\n${message}`
    })
}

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
      if (name === 'check' && !isGood) failures.push(`check\n${text.slice(-MESSAGE_LENGTH)}`)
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
