import { readFileSync } from 'node:fs'
import { parseCommandLine } from '../host/commandLine.ts'
import { closeWithProcess, offerNewLinks, runProgram } from '../host/hostProcess.ts'
import { runQuorvane, type Running, type RunOptions } from './runQuorvane.ts'

await runProgram(async () => {
  const { openBrowser, port, dataDir, switches } = parseCommandLine(process.argv.slice(2), [
    'browser',
    'quick',
    'lan',
  ])
  const wanted = switches.includes('browser') ? 'browser' : switches.includes('quick') ? 'quick' : 'window'
  const options: RunOptions = {
    port,
    dataDir,
    opensToNetwork: switches.includes('lan'),
    view: openBrowser ? wanted : 'none',
    preload: readFileSync(new URL(/* @vite-ignore */ './preload.js', import.meta.url), 'utf8'),
    onDone: () =>
      void close().then(
        () => process.exit(0),
        () => process.exit(1),
      ),
    relaunch: () => void runProgram(relaunch),
  }
  let running: Promise<Running | undefined> = runQuorvane(options)

  function close(): Promise<undefined> {
    const closed = running.then((each) => each?.close()).then(() => undefined)
    running = closed
    return closed
  }

  async function relaunch() {
    running = close().then(() => runQuorvane({ ...options, view: 'window' }))
    current = await running
  }

  closeWithProcess(close)
  let current = await running
  if (current?.pairingLink) offerNewLinks(() => current?.pairingLink?.() ?? '')
})
