/*
 * Copies the host build into the test's own folder, links the large parts beside it, and writes
 * shell scripts that take the place of the browser and the desktop's openers. Each start then
 * spawns a separate process on the same data folder. Its output and exit are tracked from the
 * spawn on.
 */
import { spawn } from 'node:child_process'
import { cpSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { ensureBrowser } from '../../bin/browser.mjs'
import { HEADLESS_FLAGS } from '../../desktop/testing/showHeadlessDesktop.ts'
import { endsWithTests } from '../../host/testing/leftovers.ts'
import type { Place } from '../world/place.ts'
import { ROOT, testBuild } from './testBuild.ts'

/**
 * Installs the tests' build with the folder layout of `npm start`, and returns a function that starts it. Its
 * browser is headless, and what it would open on the desktop is logged to `place.folder/opened`.
 */
export async function installQuorvane(place: Place) {
  const { clientDir, hostDir } = await testBuild()
  const root = join(place.folder, 'installed')
  cpSync(hostDir, join(root, 'dist', 'host'), { recursive: true })
  cpSync(join(ROOT, 'package.json'), join(root, 'package.json'))
  // Links need an existing parent folder, and the recursive copy above has created `dist`.
  symlinkSync(clientDir, join(root, 'dist', 'client'))
  symlinkSync(join(ROOT, 'node_modules'), join(root, 'node_modules'))
  const script = (name: string, line: string) =>
    writeFileSync(join(place.bin, name), `#!/bin/sh\n${line}\n`, { mode: 0o755 })
  // The join puts each flag in its own quotes: a and b become 'a' 'b'. With `exec`, signals reach
  // the browser itself, not a shell around it.
  script('headless', `exec '${await ensureBrowser()}' '${HEADLESS_FLAGS.join("' '")}' "$@"`)
  for (const name of ['xdg-open', 'open']) script(name, `echo "$@" >> '${place.folder}/opened'`)

  return function start(args: string[] = [], env: NodeJS.ProcessEnv = {}) {
    const program = [join(root, 'dist', 'host', 'main.js'), '--port', '0', '--data', place.dataDir, ...args]
    const child = spawn(process.execPath, program, {
      env: { ...place.env, CHROMIUM_PATH: join(place.bin, 'headless'), ...env },
    })
    let output = ''
    for (const stream of [child.stdout, child.stderr])
      stream.on('data', (text: Buffer) => (output += text.toString()))
    // Listens from the start, so that `stop` doesn't wait forever if the program has already
    // exited. A signal gives null.
    const exited = new Promise<number | null>((resolve) => child.once('exit', resolve))
    const stop = endsWithTests(async () => {
      child.kill()
      await exited
    })
    return { child, exited, stop, output: () => output }
  }
}
