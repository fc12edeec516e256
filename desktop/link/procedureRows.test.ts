/*
 * Checks that the procedure catalogue and the implementations agree. Each name without an HTTP
 * route must have a row in the page, in the shell or in a running host, or be named in a list
 * here. The comparison is exact, so it fails in both directions: for a new procedure that nobody
 * handles, and for a listed one that has gained a row.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { startHost } from '../../host/startHost.ts'
import { ProcedureCatalogue } from '../../renderer/contracts/procedures/catalogue.ts'
import {
  hasRemoteProcedureAdapter,
  isRemoteRoutedProcedure,
} from '../../renderer/contracts/procedures/routes.ts'
import { windowProcedures } from '../preload/windowProcedures.ts'
import { shellProcedures } from './shellProcedures.ts'

/**
 * Procedures that need no implementation here, because the client calls them through their own HTTP routes.
 */
const SPECIAL_ROUTES = ['closeThread', 'startShell', 'saveClipboardImage', 'saveHandoffContext']

/** Procedures that are left out on purpose, because the host runs nothing in WSL. */
const ABSENT_BY_DECISION = ['listWslDistros']

/**
 * Procedures that always reject. The client never calls them, or works without them. If you implement one,
 * remove its name here.
 */
const NOT_OFFERED = `
  getResourceAdmissionStatus controlThreadExecution reserveThreadExecution appThreadRequests
  controlledThreadRequest getTerminalShellSnapshots controlWorkspaceTerminal cancelAgentDiscovery
  probeSelectedAgent controlAcpAuthentication threadTransferInspectGit threadTransferRepoProbe
  threadTransferGitHaves threadTransferExportGit threadTransferImportGit evaluateScheduleCompletion
  cancelScheduleCompletionEvaluation controlMcpAuthentication confirmCrossagentRoutingOverride
  resolveMcpSessionIdentity generateMemoryText importSessionTranscript settingsTransactionMutate
  settingsTransactionSnapshot confirmSupervisorSettingsEdits dbGetProjects dbGetThreads dbGetThreadsPage
  dbUpsertProject dbUpsertThread dbDeleteThread dbDeleteProject dbSyncAll dbSyncChanges
  dbGetThreadRuntimeItems dbReplaceThreadRuntimeItems dbReplaceThreadCompletedTurns
  dbReplaceThreadRuntimeSnapshot publishRemoteGitSummaries
`
  .trim()
  .split(/\s+/)

it('the desktop app handles every procedure without an HTTP route, except for those listed in this test', async () => {
  const dataDir = await mkdtemp(join(tmpdir(), 'quorvane-rows-'))
  // A host has to run, because `host.procedures` belongs to the started host. The new folder also
  // serves as the client's folder, since this test loads no page.
  const host = await startHost({
    dataDir,
    port: 0,
    clientDir: dataDir,
    appVersion: '0',
    agentPath: '',
    log() {},
  })
  // Runs even if the expectation fails. The folder is deleted only after the host has closed, so
  // that a running host doesn't lose its data.
  onTestFinished(() => host.close().then(() => rm(dataDir, { recursive: true })))

  const withoutRow = Object.keys(ProcedureCatalogue)
    .filter(
      (name) =>
        !isRemoteRoutedProcedure(name) && !hasRemoteProcedureAdapter(name) && !SPECIAL_ROUTES.includes(name),
    )
    .filter((name) => !(name in windowProcedures || name in shellProcedures || host.procedures.has(name)))
  // Both sides are sorted, because the catalogue has its own order. A name that is listed twice
  // also fails, since the arrays are compared item by item.
  expect(withoutRow.sort(), 'Take a name that has a row now out of the lists above').toEqual(
    [...ABSENT_BY_DECISION, ...NOT_OFFERED].sort(),
  )
})
