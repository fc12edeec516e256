/*
 * Starts the desktop app with options taken from the command line, and ends or restarts it later.
 * `running` holds the latest start or shutdown. Both `close` and `relaunch` continue from that
 * promise, so a new run begins only after the previous one has closed.
 */
import { readFileSync } from 'node:fs'
import { parseCommandLine } from '../host/commandLine.ts'
import { closeWithProcess, endAfter, offerNewLinks, runProgram } from '../host/hostProcess.ts'
import { runQuorvane, type Running, type RunOptions } from './runQuorvane.ts'
import { LOGIN_SWITCHES, startAtLogin } from './system/startAtLogin.ts'

await runProgram(async () => {
  const { openBrowser, port, dataDir, switches } = parseCommandLine(process.argv.slice(2), [
    'browser',
    'quick',
    'lan',
    'minimized',
    ...LOGIN_SWITCHES,
  ])
  // If both switches are given, `browser` wins over `quick`.
  const wanted = switches.includes('browser') ? 'browser' : switches.includes('quick') ? 'quick' : 'window'
  const login = switches.find((name) => LOGIN_SWITCHES.includes(name))
  if (login) startAtLogin(login === 'autostart')
  const options: RunOptions = {
    port,
    dataDir,
    opensToNetwork: switches.includes('lan'),
    view: openBrowser ? wanted : 'none',
    isMinimized: switches.includes('minimized'),
    preload: readFileSync(new URL(/* @vite-ignore */ './preload.js', import.meta.url), 'utf8'),
    onDone: () => endAfter(close),
    relaunch: () => void runProgram(relaunch),
  }
  let running: Promise<Running | undefined> = runQuorvane(options)

  function close(): Promise<undefined> {
    const closed = running.then((each) => each?.close()).then(() => undefined)
    // Replace the promise at once, so that a second call finds no run left and closes nothing
    // twice.
    running = closed
    return closed
  }

  async function relaunch() {
    running = close().then(() => runQuorvane({ ...options, view: 'window', isMinimized: false }))
    current = await running
  }

  closeWithProcess(close)
  let current = await running
  // Reads `current` at each call, so links come from the new run after a relaunch.
  if (current?.pairingLink) offerNewLinks(() => current?.pairingLink?.() ?? '')
})
