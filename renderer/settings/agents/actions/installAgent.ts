/*
 * Installs and updates agents on a machine, through host procedures or commands in a terminal.
 * After a change, the agent's status is read again and compared with what was expected, because a
 * successful call or exit code doesn't prove that the program is there. Terminal commands are
 * followed by `rediscoverKind`, and host procedures by `refreshKind`.
 */
import { agentStatusEnvFields } from '../../../agents/agentSignIn.ts'
import {
  runAgentInstallCommand,
  type AgentInstallRequest,
} from '../../../agents/runs/runAgentInstallCommand.ts'
import { isVersionNewer } from '../../../agents/runs/versions.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { translateKnownMessage } from '../../../frame/text/knownMessages.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import type { AgentCatalogEntry } from '../catalog/agentCatalog.ts'
import { type InstallOption, type RuntimeSlot, slotState } from '../catalog/runtimeSlots.ts'
import { type MachineHost, rediscoverKind, refreshKind } from '../host/useMachineHost.ts'

const OUTPUT_CHARS = 240

/**
 * Installs an agent and returns its new status. Returns undefined if the command fails or the user closes its
 * terminal, because the terminal has already shown the reason. Rejects after any other failure, with a
 * message for the user.
 */
export async function installAgent(
  host: MachineHost,
  entry: AgentCatalogEntry,
  label: string,
  option: InstallOption,
): Promise<AgentStatus | undefined> {
  const { id: kind, runtimeSlots } = entry
  const notInstalled = () =>
    new Error(t("{agentLabel} wasn't found after its installation.", { agentLabel: label }))
  const command = option.installCommand?.(host.project)
  // Stays undefined if the option has no command, so that the registry step then falls back to the
  // entry's adapter.
  let status: AgentStatus | undefined
  if (command) {
    if (!(await runInTerminal({ label, command, project: host.project }))) return undefined
    status = await rediscoverKind(host, kind)
    const runtime = status?.runtimeVariants?.[option.commandRuntimeId ?? option.id]
    // For agents without a unified runtime, a missing program is no error yet, because the
    // registry step may still install it.
    if (runtimeSlots?.unifiedAgent && !runtime?.installed) throw notInstalled()
  }

  // What the command left undone: the registry agent that the status asks for, or the entry's
  // adapter if the agent still isn't installed. An installed agent that asks for nothing gives
  // undefined, so the registry step is skipped unless the option names its own registry agent.
  const lacking = status?.requiredRegistryAgentId ?? (status?.installed ? undefined : entry.adapterId)
  const agentId = option.registryAgentId ?? lacking
  if (agentId) {
    const slot = runtimeSlots?.runtimes.find(({ registryAgentId }) => registryAgentId === agentId)
    const name =
      slot && slotState(slot, status).installed ? 'updateAcpRegistryAgent' : 'installAcpRegistryAgent'
    const { installed } = await host.client.callProcedure(name, { agentId, target: host.machine.ref.env })
    host.client.recordRegistryInstalls(installed, [agentId])
    status = await refreshKind(host, kind)
  }
  // Also covers a status that couldn't be found, and an option for which neither step had anything
  // to run.
  if (!status?.installed) throw notInstalled()
  return status
}

/**
 * Returns the version found after the update. Rejects if it is older than `target`, even if the host reported
 * success.
 */
export async function updateAgentProgram(
  host: MachineHost,
  status: AgentStatus,
  target: string | undefined,
  onProbing: () => void,
): Promise<string | undefined> {
  const { kind: agentKind, label: agentLabel } = status
  const { ok, output = '' } = await host.client.callProcedure('updateAgentBinary', {
    agentKind,
    envKind: 'posix',
    ...agentStatusEnvFields(status),
  })
  const detail = translateKnownMessage(output.trim()).slice(0, OUTPUT_CHARS)
  // Shared by both checks below, so an update that reports success but leaves an older version
  // also shows the host's output.
  const failure = detail
    ? new Error(t("{agentLabel} couldn't be updated: {detail}", { agentLabel, detail }))
    : updateFailure(agentLabel)
  if (!ok) throw failure
  onProbing()
  const fresh = await refreshKind(host, agentKind)
  // Fails only on evidence: a missing status, an unknown version or a missing `target` lets the
  // update pass. With a target of 2.1.0, a found 2.0.0 fails.
  if (fresh?.installed === false || (target && fresh?.version && isVersionNewer(target, fresh.version)))
    throw failure
  return fresh?.version
}

/** Updates one of an agent's programs with its package manager, in a hidden terminal. */
export async function updateRuntimeSlot(
  host: MachineHost,
  status: AgentStatus,
  slot: RuntimeSlot,
): Promise<void> {
  const { update } = slot
  if (!update) return
  const { kind: agentKind, label } = status
  const { version: latest } = await host.client.callProcedure('getLatestAgentVersion', {
    agentKind,
    npmPackage: update.npmPackage,
  })
  if (!latest) throw updateFailure(label)
  const before = slotState(slot, status).version
  // An unknown installed version doesn't end the update here, because it can't be compared with
  // the latest one.
  if (before && !isVersionNewer(latest, before)) return void toast.success(t(update.upToDateToast))

  const command = update.command(status, host.project, latest)
  const request = { label: t(update.actionLabel), project: host.project, purpose: 'update' as const }
  if (!command || !(await runInTerminal({ ...request, command }))) throw updateFailure(label)
  const { version: nextVersion } = slotState(slot, await rediscoverKind(host, agentKind))
  // Stricter than `updateAgentProgram`: a version that can't be found counts as a failure too.
  if (!nextVersion || isVersionNewer(latest, nextVersion)) throw updateFailure(label)
  toast.success(t(update.updatedToast, { nextVersion }))
}

/**
 * Resolves to true only for the exit code 0. If the command can't be started, it resolves to false
 * at once, so that the caller doesn't wait for a completion that may never come.
 */
function runInTerminal(request: AgentInstallRequest): Promise<boolean> {
  return new Promise((resolve) => {
    if (!runAgentInstallCommand({ ...request, onCommandComplete: (exitCode) => resolve(exitCode === 0) }))
      resolve(false)
  })
}

const updateFailure = (agentLabel: string) =>
  new Error(t("{agentLabel} couldn't be updated.", { agentLabel }))
