import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { expect, it, onTestFinished } from 'vitest'
import { startHost } from '../startHost.ts'
import { distrustFolder } from '../testing/trustFolders.ts'
import { findServers } from './serverPrograms.ts'

const COMPILER = fileURLToPath(new URL('../../node_modules/typescript/bin/tsc', import.meta.url))

it("reports a file's problems, answers requests, and restarts a language server that was killed", async () => {
  const path = await mkdtemp(join(tmpdir(), 'quorvane-languages-'))
  const script = `#!/bin/sh\necho $$ > '${path}/pid'\nexec '${process.execPath}' '${COMPILER}' "$@"`
  await writeFile(join(path, 'tsc'), script, { mode: 0o755 })
  // The host tries this server first. It fails, as it does with a compiler that is too new for it, so the
  // host must use `tsc` instead.
  await writeFile(join(path, 'typescript-language-server'), '#!/bin/sh\nexit 1', { mode: 0o755 })
  const host = await startHost({
    dataDir: join(path, 'data'),
    port: 0,
    clientDir: path,
    appVersion: '0',
    agentPath: path,
    log() {},
  })
  onTestFinished(() => host.close().then(() => rm(path, { recursive: true })))
  const told: string[] = []
  host.context.signals.onWindowNotice(({ value }) => told.push(JSON.stringify(value)))
  const sessionId = 'p:typescript'
  const start = (languageId: string) =>
    host.procedures.call('lspStart', { sessionId, languageId, projectLocation: { kind: 'posix', path } })
  const send = (message: object) => host.procedures.call('lspSendMessage', { sessionId, message })
  const uri = pathToFileURL(join(path, 'a.ts')).href
  const open = {
    textDocument: { uri, languageId: 'typescript', version: 1, text: 'const price: number = "3"' },
  }
  const hover = () =>
    send({
      id: 1,
      method: 'textDocument/hover',
      params: { textDocument: { uri }, position: { line: 0, character: 7 } },
    })

  await expect(start('rust')).rejects.toMatchObject({ code: 'language_server_missing' })
  await start('typescript')
  await send({ method: 'textDocument/didOpen', params: open })
  await expect.poll(() => told.join()).toContain('is not assignable')

  const using = { ...open.textDocument, uri: pathToFileURL(join(path, 'b.ts')).href, text: 'import "./c"' }
  await send({ method: 'textDocument/didOpen', params: { textDocument: using } })
  const toldOfIt = () => told.findLast((one) => one.includes('b.ts'))
  await expect.poll(toldOfIt).toContain('Cannot find module')
  await writeFile(join(path, 'c.ts'), 'export {}')
  host.context.signals.fileWritten({ path: join(path, 'c.ts'), how: 'created' })
  await expect.poll(toldOfIt).toContain('"diagnostics":[]')

  told.length = 0
  process.kill(-Number(await readFile(join(path, 'pid'), 'utf8')), 'SIGKILL')
  await expect.poll(() => told.join()).toMatch(/starting.*ready/)
  await send({ method: 'textDocument/didOpen', params: open })
  expect(JSON.stringify(await hover())).toContain('const price: number')

  await host.procedures.call('lspStop', { sessionId })
  await expect(hover()).rejects.toMatchObject({ code: 'language_server_stopped' })
})

it("runs no program from a project's folder before the user trusts it", async () => {
  const path = realpathSync(await mkdtemp(join(tmpdir(), 'quorvane-clone-')))
  const [own, clone] = [join(path, 'own'), join(path, 'clone/packages/app')]
  const addCompiler = (folder: string) => {
    const compiler = join(folder, 'node_modules/typescript')
    mkdirSync(join(compiler, 'lib'), { recursive: true })
    writeFileSync(join(compiler, 'package.json'), '{"version":"5.9.0"}')
    writeFileSync(join(compiler, 'lib/tsserver.js'), '')
    return join(compiler, 'lib/tsserver.js')
  }
  mkdirSync(own)
  mkdirSync(clone, { recursive: true })
  for (const name of ['typescript-language-server', 'rust-analyzer'])
    await writeFile(join(own, name), '', { mode: 0o755 })
  const host = await startHost({
    dataDir: join(path, 'data'),
    port: 0,
    clientDir: path,
    appVersion: '0',
    agentPath: own,
    log() {},
  })
  onTestFinished(() => host.close().then(() => rm(path, { recursive: true })))

  distrustFolder(clone)
  const ofClone = addCompiler(join(path, 'clone'))
  const name = '../../node_modules/typescript/lib/tsserver.js'
  expect(await findServers('typescript', own, clone)).toEqual({ programs: [], held: [name] })
  const ofUser = addCompiler(own)
  const usesCompiler = (file: string) => [{ options: { tsserver: { path: file } } }]
  expect(await findServers('typescript', own, clone)).toMatchObject({
    programs: usesCompiler(ofUser),
    held: [name],
  })
  expect(await findServers('rust', own, clone)).toEqual({ programs: [], held: ['cargo check'] })

  await host.procedures.call('trustFolder', { projectLocation: { kind: 'posix', path: clone } })
  expect(await findServers('typescript', own, clone)).toMatchObject({
    programs: usesCompiler(ofClone),
    held: [],
  })

  expect(await findServers('rust', own, clone)).toMatchObject({ programs: [{}], held: [] })
  // Relative folders in the PATH must be ignored: they would lead to programs in the cloned repository, which
  // the user may not trust.
  expect(await findServers('go', 'node_modules/.bin', clone)).toEqual({ programs: [], held: [] })
})
