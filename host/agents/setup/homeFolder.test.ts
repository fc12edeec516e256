import { appendFileSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { expect, it } from 'vitest'
import { testFolder } from '../../git/testRepository.ts'
import { codexSetup } from './codexSetup.ts'
import { prepareHome } from './homeFolder.ts'

it("configures a local model without changing the rest of Codex's settings", () => {
  const { path: ownFolder } = testFolder()
  const file = join(ownFolder, 'config.toml')
  const read = () => readFileSync(file, 'utf8')
  function start(model: string, contextLength?: number) {
    const local = { endpoint: 'http://127.0.0.1:11434/v1', model, contextLength }
    const profile = { id: 'near', driver: 'codex', config: { local } }
    prepareHome(codexSetup({ settings: {}, secretSettings: {}, profile, ownFolder }))
  }
  start('coder:7b', 9000)
  const added = `
# Mine
[model_providers.other]
name = "Other"
[projects."/home/me/my project"]
trust_level = "trusted"
[mcp_servers.notes]
command = "notes"
startup_timeout_sec = 20.0
`
  appendFileSync(file, added)
  const before = read()
  start('coder:7b', 9000)
  expect(read()).toBe(before)

  start('coder:30b')
  const { model_context_window: _, ...kept } = parse(before)
  expect(parse(read())).toEqual({ ...kept, model: 'coder:30b' })

  writeFileSync(file, 'model = ')
  start('coder:7b')
  expect(parse(read())).toMatchObject({ model: 'coder:7b', model_provider: 'local' })
  expect(readFileSync(`${file}.unreadable`, 'utf8')).toBe('model = ')
})
