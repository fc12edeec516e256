import { expect, it } from 'vitest'
import {
  parseClaudeProfileConfig,
  parseCodexProfileConfig,
  parseGeminiProfileConfig,
  parseOpencodeProfileConfig,
  readCodexProfileSettings,
} from './agentProfileConfig.ts'

const local = { endpoint: 'http://127.0.0.1:11434/v1', model: 'm', later: true }

it.each<[string, (config: unknown) => unknown, object]>([
  ['a folder', parseClaudeProfileConfig, { configDir: '/c', later: 1 }],
  ['a local model', parseCodexProfileConfig, { local }],
  ["the agent's own connection", parseOpencodeProfileConfig, { connection: 'agent' }],
  ['an endpoint', parseOpencodeProfileConfig, { connection: 'local', ...local }],
])('accepts a profile with %s, and keeps unknown fields', (_name, parse, config) => {
  expect(parse(config)).toEqual(config)
})

it.each<[string, (config: unknown) => unknown, unknown]>([
  ['no data', parseGeminiProfileConfig, undefined],
  ['an empty folder', parseGeminiProfileConfig, { homeDir: '' }],
  ['neither a folder nor a model', parseCodexProfileConfig, {}],
  ['a model without an endpoint', parseOpencodeProfileConfig, { connection: 'local', model: 'm' }],
])('rejects a profile with %s', (_name, parse, config) => {
  expect(() => parse(config)).toThrow()
})

it('reads the folder of a profile even if its other fields are invalid', () => {
  expect(readCodexProfileSettings({ homeDir: '/c', local: 'broken' })).toEqual({ homeDir: '/c' })
  expect(readCodexProfileSettings({ homeDir: ' ' })).toEqual({})
  expect(readCodexProfileSettings(null)).toEqual({})
})
