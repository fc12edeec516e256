// npm start (see start.cjs): installs and builds what is missing, then runs the host
// and its desktop shell in this process.
import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { prepareOnce } from './oneStart.mjs'
import { ensureInstalled, isInstalled, requireNode, root } from './tools.mjs'

requireNode()
/**
 * Contains the process id of the host that runs this build. With it, another start can see that the host is
 * running, even if the host is too busy to answer.
 */
const runningFile = join(root, 'dist', '.running')
const hasPrepared = await prepareOnce(
  socketAddress(),
  async () => {
    rmSync(runningFile, { force: true })
    ensureInstalled()
    const { ensureBuilt } = await import('./build.mjs')
    await ensureBuilt()
    writeFileSync(runningFile, String(process.pid))
  },
  () => {
    const what = isRunning()
      ? 'Quorvane runs already, but is busy. Attaching to it …'
      : 'Waiting for another start to install and build …'
    console.log(`${what} If you halted Quorvane with Ctrl+Z, type fg where it runs.`)
  },
)
if (!hasPrepared && !(isInstalled() && (await import('./build.mjs')).isUpToDate())) {
  console.log(
    'Quorvane still runs as it was before its update. Press Ctrl+C where it runs, then run npm start again.',
  )
}
await import(pathToFileURL(join(root, 'dist/host/main.js')).href)

function isRunning() {
  try {
    return process.kill(Number(readFileSync(runningFile, 'utf8')), 0)
  } catch {
    return false
  }
}

function socketAddress() {
  if (process.platform === 'win32') {
    return `\\\\.\\pipe\\quorvane-start-${createHash('sha256').update(root).digest('hex').slice(0, 16)}`
  }
  mkdirSync(join(root, 'dist'), { recursive: true })
  return join(root, 'dist', '.start')
}
