import { startSurvivingShell } from './survivingShell.ts'

const LAST_RESORT = `
exec 3<&0
sleep 2 & timer=$!
{ read -r _ <&3; kill $timer; } &
wait $timer && kill -s KILL "$1"`

/**
 * Node's own end waits for every call to the system that is still open, and some never return: a locked key store's, whose
 * question nobody sees, or a file's on a network disk that is gone.
 */
export function endForGood(): void {
  // There is no such shell, and no key store that asks.
  if (process.platform === 'win32') return
  process.removeListener('exit', startLastResort).once('exit', startLastResort)
}

function startLastResort(): void {
  startSurvivingShell(LAST_RESORT, String(process.pid)).on('error', () => undefined)
}
