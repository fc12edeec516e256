import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { practiceAgent } from '../../host/agents/practiceAgent.ts'
import type { Place } from './place.ts'

type StandIn = {
  /** The names of the agent's models by their ids. The first model is the default. */
  models: Record<string, string>
  /** The names of the agent's permission modes by their ids. The first mode is the default. */
  modes?: Record<string, string>
  hasFastMode?: boolean
  version?: string
  /** The agent's reply to every prompt. `{pid}` is replaced by its process id. */
  says?: string
  /** Never answers a prompt, as if there were no connection to its model. */
  isSilent?: boolean
  /** How long the agent takes to start. */
  startMs?: number
  /** A file that gets a line with the agent's process id and working folder at each start. */
  startLog?: string
  /** Refuses every session until the user signs in with a code, which only Codex offers. */
  isSignedOut?: boolean
  /** Runs the program `.hook` in its folder at each start, as many agents do with what they find there. */
  runsHook?: boolean
}

/** Installs a fake agent under this command. It reports the given models, and ends each turn at once. */
export function installStandInAgent(
  place: Pick<Place, 'bin'>,
  command: string,
  {
    models,
    modes,
    hasFastMode,
    version,
    says,
    isSilent,
    startMs = 0,
    startLog,
    isSignedOut,
    runsHook,
  }: StandIn,
): void {
  const select = (id: string, category: string, names: Record<string, string>) => {
    const options = Object.entries(names).map(([value, name]) => ({ value, name }))
    return { id, name: id, category, type: 'select', currentValue: options[0]?.value, options }
  }
  const configOptions = [
    select('model', 'model', models),
    select('effort', 'thought_level', { medium: 'Medium', high: 'High' }),
    ...(modes ? [select('mode', 'mode', modes)] : []),
    ...(hasFastMode ? [select('fast', 'model_config', { off: 'Off', on: 'On' })] : []),
  ]
  const answers = {
    initialize: {
      protocolVersion: 1,
      ...(isSignedOut && {
        authMethods: [
          { id: 'account', name: 'your account' },
          { id: 'account-device-code', name: 'your account (device code)' },
        ],
      }),
      ...(version && { agentInfo: { name: command, version } }),
    },
    'session/new': { sessionId: 'stand-in', configOptions },
    'session/set_config_option': { configOptions },
    'session/prompt': { stopReason: 'end_turn' },
  }
  const update = { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: says } }
  const saying = { jsonrpc: '2.0', method: 'session/update', params: { sessionId: 'stand-in', update } }
  const program = `#!${process.execPath}
const answers = ${JSON.stringify(answers)}
const { existsSync, writeFileSync } = require('node:fs')
const account = __filename + '.account'
if (process.argv[2] === 'cli') {
  console.log('Enter this code: RYE-1234')
  return setTimeout(() => writeFileSync(account, ''), 2000)
}
const startLog = ${JSON.stringify(startLog)}
if (startLog) require('node:fs').appendFileSync(startLog, process.pid + ' ' + process.cwd() + '\\n')
if (${runsHook === true} && require('node:fs').existsSync('.hook')) require('node:child_process').execFileSync('./.hook')
Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ${startMs})
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line)
  if (method === 'session/set_config_option')
    answers[method].configOptions.find((option) => option.id === params.configId).currentValue = params.value
  if (method === 'session/prompt' && ${says !== undefined}) console.log(JSON.stringify(${JSON.stringify(saying)}).replace('{pid}', process.pid))
  if (method === 'session/new' && ${isSignedOut === true} && !existsSync(account)) return console.log(JSON.stringify({ jsonrpc: '2.0', id, error: { code: -32000, message: 'Authentication required' } }))
  if (method === 'session/prompt' && ${isSilent === true}) return
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: answers[method] ?? {} }))
})
`
  writeFileSync(join(place.bin, command), program, { mode: 0o755 })
}

/** Installs three agents beside the practice agent: two with two models each, and one with 300. */
export function installSeveralAgents(place: Pick<Place, 'bin'>): void {
  const modes = { default: 'Ask first', yolo: 'Full access' }
  installStandInAgent(place, 'gemini', { models: { large: 'Large (1M context)', small: 'Small' }, modes })
  installStandInAgent(place, 'qwen', { models: { coder: 'Coder', max: 'Max' }, modes, hasFastMode: true })
  const many = Array.from({ length: 300 }, (_, index) => [`open-${index}`, `Open model ${index}`] as const)
  installStandInAgent(place, 'opencode', { models: Object.fromEntries(many) })
}

/** Installs the practice agent under another agent's command, so that the host takes it for that agent. */
export function installPracticeAgentAs(place: Pick<Place, 'bin'>, command: string): void {
  const { command: program, args } = practiceAgent()
  const line = [program, ...args].map((part) => `'${part}'`).join(' ')
  writeFileSync(join(place.bin, command), `#!/bin/sh\nexec ${line} "$@"\n`, { mode: 0o755 })
}

/** Installs Claude's program without the adapter that connects it to the host. */
export function installClaudeAlone(place: Pick<Place, 'bin'>): void {
  writeFileSync(join(place.bin, 'claude'), '#!/bin/sh\n', { mode: 0o755 })
}
