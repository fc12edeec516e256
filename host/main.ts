import { parseCommandLine } from './commandLine.ts'
import { closeWithProcess, launchHost, offerNewLinks, offerToBrowser, runProgram } from './hostProcess.ts'

/* The host alone, for work on it. `npm start` runs `desktop/main.ts`. */

await runProgram(async () => {
  const { openBrowser, port, dataDir } = parseCommandLine(process.argv.slice(2))
  const host = await launchHost({ dataDir, port })
  closeWithProcess(host.close)
  console.log(`Quorvane runs at ${host.address}`)
  await offerToBrowser(host.pairingLink, { openBrowser, dataDir })
  offerNewLinks(host.pairingLink)
})
