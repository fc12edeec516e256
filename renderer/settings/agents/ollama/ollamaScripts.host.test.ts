import { execFile } from 'node:child_process'
import { afterAll, expect, it } from 'vitest'
import { startOllamaStandIn } from '../../../../host/testing/startOllamaStandIn.ts'
import { scriptLineWithMarker } from '../../../terminal/shell/scriptLines.ts'
import {
  createContextAliasOutputTracker,
  createPullOutputTracker,
  readAliasResult,
  readPullProgress,
} from './ollamaOutput.ts'
import { OLLAMA_ADDRESS, contextAliasName } from './ollamaRules.ts'
import { buildOllamaContextAliasScript, buildOllamaPullScript } from './ollamaScripts.ts'

/**
 * Each entry prepares one outcome of the alias script. The last one already has the alias name
 * that `taken:1b` would get, but with 81920 instead of 8192, so a comparison that accepted a mere
 * prefix would wrongly reuse it.
 */
const ollama = await startOllamaStandIn({
  'coder:7b': {},
  'cloud:1b': { remote_host: 'https://models.example' },
  'embed:1b': { capabilities: ['embedding'] },
  'taken:1b': {},
  'taken:1b-quorvane-ctx8192': { parameters: 'num_ctx      81920' },
})
afterAll(() => ollama.close())

/**
 * Runs a script in a shell, with the marker that reports its end, as the app would type it into a terminal.
 */
function type(script: string, address = ollama.address) {
  const line = scriptLineWithMarker(script.replaceAll(OLLAMA_ADDRESS, address), false, 'token')
  return new Promise<{ isSuccess: boolean; printed: string }>((resolve) => {
    // Errors are merged into the printed text, as in a terminal. A failing script resolves with
    // `isSuccess: false` rather than rejecting, so that tests can still read its output.
    execFile('sh', ['-c', `{ ${line}; } 2>&1`], (error, printed) => resolve({ isSuccess: !error, printed }))
  })
}

const aliasScript = (baseModel: string, shell: 'posix' | 'windows' = 'posix') =>
  buildOllamaContextAliasScript(
    { baseModel, contextLength: 8192, alias: contextAliasName(baseModel, 8192) },
    shell,
  )

it('creates an alias for a model with a chosen context length only once', async () => {
  // The second run must find the alias and reuse it. `toMatchObject` also compares the lengths of
  // arrays, so a second creation would fail the test.
  for (const _time of [1, 2]) {
    const { isSuccess, printed } = await type(aliasScript('coder:7b'))
    expect([isSuccess, readAliasResult(printed)]).toEqual([true, 'success'])
  }
  expect(ollama.created).toMatchObject([
    { model: 'coder:7b-quorvane-ctx8192', from: 'coder:7b', parameters: { num_ctx: 8192 } },
  ])
})

it.each([
  ['absent:1b', 'source-missing', undefined],
  ['cloud:1b', 'source-unsupported', undefined],
  ['embed:1b', 'source-unsupported', undefined],
  ['taken:1b', 'alias-collision', undefined],
  ['coder:7b', 'unreachable', 'http://127.0.0.1:1'],
])('creates no alias for the model %s and reports %s', async (model, reason, address) => {
  // The first test may already have created an alias, so the count must stay the same rather than
  // be zero.
  const before = ollama.created.length
  const { isSuccess, printed } = await type(aliasScript(model), address)
  expect([isSuccess, readAliasResult(printed), ollama.created.length]).toEqual([false, reason, before])
})

it.each(['posix', 'windows'] as const)(
  "doesn't mistake the terminal's echo of the script for its output (%s)",
  (shell) => {
    const tracker = createContextAliasOutputTracker()
    // The echoed text holds the marker in two pieces, such as `QUORVANE_OLLAMA_"CTX_BEGIN"`, so
    // the tracker must not see a start in it.
    tracker.replace(`$ ${aliasScript('coder:7b', shell)}`)
    expect(tracker.current()).toBe('')
  },
)

it("reads a script's output even if its start marker is split in two or has scrolled away", () => {
  const tracker = createContextAliasOutputTracker()
  // The start marker arrives across two chunks, and of the 9000 characters after it only the last
  // 8192 are kept.
  for (const chunk of ['echo QUORVANE_OLLAMA_C', 'TX_BEGIN', 'x'.repeat(9000)]) tracker.push(chunk)
  expect(tracker.current()).toBe('x'.repeat(8192))
  tracker.replace('QUORVANE_OLLAMA_CTX_SUCCESS')
  expect(readAliasResult(tracker.current())).toBe('success')
})

it.each([
  ['succeeded', 'fresh:1b', true, { percent: 100, output: 'pulling manifest\npulling weights\nsuccess' }],
  ['failed', 'unknown:1b', false, { error: 'pull model manifest: file does not exist' }],
])(
  'reports that a download %s (Ollama always answers with the status 200)',
  async (_outcome, tag, hasWorked, progress) => {
    const { isSuccess, printed } = await type(buildOllamaPullScript(tag, 'posix'))
    const tracker = createPullOutputTracker()
    tracker.push(printed)
    expect(isSuccess).toBe(hasWorked)
    expect(readPullProgress(tracker.current())).toMatchObject(progress)
  },
)

it.each(["a'; touch x; '", 'a$(id)', 'a`id`', 'a b', 'a\nid', 'a\n', '-o', 'a"b', 'a’b', ''])(
  'refuses to build a script for the model name %j',
  (name) => {
    // Both builders must throw before there is any text to type. The names would end a quotation,
    // start a substitution or a new line, or read as an option; PowerShell also accepts the curly
    // apostrophe as a quote.
    expect(() => buildOllamaPullScript(name, 'posix')).toThrow('Invalid Ollama model tag.')
    expect(() => aliasScript(name, 'windows')).toThrow('the name of an Ollama model')
  },
)
