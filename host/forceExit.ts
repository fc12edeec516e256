import { startSurvivingShell } from './survivingShell.ts'

const LAST_RESORT = `
exec 3<&0
sleep 2 & timer=$!
{ read -r _ <&3; kill $timer; } &
wait $timer && kill -s KILL "$1"`

/**
 * Makes sure that the process ends. On exit, Node waits for pending system calls, and some never return, such
 * as a request to a locked key store whose prompt nobody sees, or a read from an unreachable network disk.
 */
export function forceExit(): void {
  // Windows lacks the shell for the script that ends a hanging host. But a host rarely hangs there, because
  // the key store of Windows never shows a prompt.
  if (process.platform === 'win32') return
  process.removeListener('exit', startLastResort).once('exit', startLastResort)
}

function startLastResort(): void {
  startSurvivingShell(LAST_RESORT, String(process.pid)).on('error', () => undefined)
}
