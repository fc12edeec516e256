#!/usr/bin/env node
// npm test: everything that must hold before a change lands. `check`, `logic`, `ui` or `e2e` runs one kind alone.
import { mkdirSync, openSync, readFileSync, rmSync } from 'node:fs'
import { join, relative } from 'node:path'
import { ensureBrowser } from './browser.mjs'
import { ensurePrograms, findHeadlessBrowser } from './programs.mjs'
import { ensureInstalled, requireNode, root, run, runTool } from './tools.mjs'

requireNode()
ensureInstalled()

const UNUSED = ['--production', '--include', 'files,exports', '--no-config-hints']
const MESSAGE_LENGTH = 1500
const CACHE = join(root, 'node_modules', '.cache')
const totals = { passed: 0, failed: 0 }
/** Named once more at the end: where only a log's last lines are kept, the first kinds' failures are gone. */
const failures = []

async function check() {
  const steps = [
    ['Types', 'tsc', ['-p', '.'], 'mend the lines above'],
    ['Lint', 'oxlint', ['--type-aware', '--deny-warnings', '--quiet'], 'npx oxlint --type-aware --fix'],
    ['Format', 'oxfmt', ['--check'], 'npm run format'],
    ['Unused code', 'knip', UNUSED, 'call it from the product, or remove it'],
  ]
  for (const [name, tool, args, fix] of steps) {
    const code = await runTool(tool, args)
    if (code !== 0) return problem(`${name}: ${fix}`)
  }
  if ((await run(process.execPath, ['bin/messages.mjs', 'check'])) !== 0)
    return problem('Messages: see above')
  return true
}

function problem(text) {
  console.error(`\n${text}`)
  return false
}

async function tests(project, output) {
  const browser = {
    ui: () => findHeadlessBrowser() ?? ensureBrowser(),
    e2e: ensureBrowser,
  }[project]
  // Build machines often say "production", for which React leaves out what tests need.
  const env = { NODE_ENV: 'test', ...(browser && { CHROMIUM_PATH: await browser() }) }
  const report = join(CACHE, `${project}.json`)
  mkdirSync(CACHE, { recursive: true })
  rmSync(report, { force: true })
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`]
  const projects =
    project === 'logic'
      ? ['--project=logic', '--project=zones', '--project=programs', '--project=ownModules']
      : [`--project=${project}`]
  const code = await runTool('vitest', ['run', ...projects, ...reporters, ...rest], env, output)
  try {
    const result = JSON.parse(readFileSync(report, 'utf8'))
    totals.passed += result.numPassedTests
    totals.failed += result.numFailedTests
    failures.push(...result.testResults.flatMap(failuresOfFile))
  } catch {
    return problem(`${project}: the tests ended without a report`)
  }
  return code === 0
}

function failuresOfFile({ name, status, message, assertionResults }) {
  const file = relative(root, name)
  const failed = assertionResults.filter((test) => test.status === 'failed')
  if (status === 'failed' && failed.length === 0) return [`${file}\n${message}`]
  return failed.map(
    (test) => `${file}: ${test.fullName}\n${(test.failureMessages[0] ?? '').slice(0, MESSAGE_LENGTH)}`,
  )
}

/** The host's tests wait for programs most of the time, and leave enough for a window. */
async function logicAndUi() {
  // Nothing may be installed while the other kind does so.
  await ensureBrowser()
  mkdirSync(CACHE, { recursive: true })
  const uiLog = join(CACHE, 'ui.log')
  const ui = tests('ui', openSync(uiLog, 'w'))
  const areGood = [await tests('logic'), await ui]
  process.stdout.write(readFileSync(uiLog))
  return areGood.every(Boolean)
}

/** Every text that lies here, of which the logic tests take a few. */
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
let good = true
for (const runKind of kind ? [kinds[kind]] : [check, logicAndUi, kinds.e2e]) good = (await runKind()) && good
for (const failure of failures) console.log(`\nFailed: ${failure}`)
if (kind !== 'check') console.log(`\n${totals.passed} passed, ${totals.failed} failed`)
process.exit(good ? 0 : 1)
