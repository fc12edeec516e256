import { parseCommandLine } from './commandLine.ts'
import {
  closeWithProcess,
  launchHost,
  offerNewLinks,
  offerToBrowser,
  openToNetwork,
  runProgram,
} from './hostProcess.ts'

/* Runs the host without the desktop app, for development. `npm start` runs `desktop/main.ts`. */

await runProgram(async () => {
  const { openBrowser, port, dataDir, switches } = parseCommandLine(process.argv.slice(2), ['lan'])
  const host = await launchHost({ dataDir, port })
  closeWithProcess(host.close)
  console.log(`Quorvane runs at ${host.address}`)
  await offerToBrowser(host.pairingLink, { openBrowser, dataDir })
  offerNewLinks(switches.includes('lan') ? await openToNetwork(host) : host.pairingLink)
})
