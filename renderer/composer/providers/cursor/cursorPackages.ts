import { create } from 'zustand'
import type { ProviderRuntime } from '../../registries.ts'
import {
  agentEnvironmentKey,
  type AgentEnvironment,
  agentStatusEnvironment,
} from '../../../contracts/records/agents/agentEnvironment.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { versionSatisfiesRange } from '../../../agents/runs/versions.ts'

/* Cursor can run in two ways: as its own program, or through an npm package (its SDK). */

export const CURSOR_SDK_PACKAGE = { name: '@cursor/sdk', minVersion: '1.0.38', maxExclusiveMajor: 2 }
const INSTALLER = 'https://cursor.com/install'
const NEEDS_NPM =
  'npm is required to install the Cursor SDK. Install Node.js/npm first, then refresh detected agents.'
const NEEDS_PNPM = 'pnpm is required to update this Cursor SDK installation.'
const NEEDS_CURL = 'curl is required to install Cursor. Install curl, then refresh detected agents.'
const NEEDS_IRM =
  'No supported installer found. Install PowerShell Invoke-RestMethod first, then refresh detected agents.'

type Place = Pick<Project, 'location'>

/**
 * Returns which of Cursor's two forms are installed: the program (`acp`) and the npm package (`sdk`). Some
 * hosts only report whether Cursor is installed. For them, this means the program.
 */
export function cursorRuntimeStatus(status: AgentStatus | undefined) {
  const { acp, sdk } = status?.runtimeVariants ?? {}
  const acpInstalled = acp?.installed ?? status?.installed ?? false
  return {
    acpInstalled,
    sdkInstalled: sdk?.installed ?? false,
    acpVersion: acp?.version ?? (acpInstalled ? status?.version : undefined),
    sdkVersion: sdk?.version ?? (acpInstalled ? undefined : status?.version),
    sdkInstallationSource: sdk?.installationSource,
  }
}

export const canUpdateCursorSdk = (status: AgentStatus): boolean => sdkManagerOf(status) !== undefined

export function cursorRuntimes(status: AgentStatus): ProviderRuntime[] {
  const { acpInstalled, acpVersion, sdkInstalled, sdkVersion } = cursorRuntimeStatus(status)
  const program: ProviderRuntime = {
    id: 'acp',
    label: 'Cursor',
    installed: acpInstalled,
    installedVersion: acpVersion,
    channel: { kind: 'agent-binary' },
  }
  // Some hosts can't run the npm package, so only return the program.
  if (status.unusedSettings?.includes('structuredRuntime')) return [program]
  return [
    program,
    {
      id: 'sdk',
      label: 'Cursor SDK',
      installed: sdkInstalled,
      installedVersion: sdkVersion,
      channel: {
        kind: 'npm-package',
        query: CURSOR_SDK_PACKAGE,
        reservePackage: (hostId) => beginSdkPackageOperation(agentStatusEnvironment(status), hostId),
        ...(sdkManagerOf(status) && {
          commandForVersion: (project, version) => cursorSdkUpdateCommand(status, project, version),
        }),
      },
    },
  ]
}

/** Returns the command that installs a runtime. Any id other than `acp` and `sdk` installs both. */
export function cursorInstallCommand(runtimeId: string | undefined, place: Place): string {
  const isWindows = place.location.kind === 'windows'
  // Download to a file first. If it were piped into a shell, a failed or partial download would count as a
  // success.
  const download = `curl --proto '=https' -fsSL ${INSTALLER} -o "$installer"`
  const acp = isWindows
    ? guarded(place, 'irm', `irm '${INSTALLER}?win32=true' -ErrorAction Stop | iex`, NEEDS_IRM)
    : guarded(
        place,
        'curl',
        `( installer=$(mktemp) && trap 'rm -f "$installer"' EXIT && ${download} && bash "$installer" )`,
        NEEDS_CURL,
      )
  const sdk = guarded(
    place,
    'npm',
    `npm install -g '${CURSOR_SDK_PACKAGE.name}@^${CURSOR_SDK_PACKAGE.minVersion}'`,
    NEEDS_NPM,
  )
  if (runtimeId === 'acp' || runtimeId === 'sdk') return { acp, sdk }[runtimeId]
  return isWindows ? `${acp}; if ($?) { ${sdk} }` : `( ${acp} ) && ( ${sdk} )`
}

/**
 * Returns the command that updates Cursor's npm package. Undefined if this app doesn't support the version,
 * or if the package wasn't installed globally by npm or pnpm.
 */
export function cursorSdkUpdateCommand(
  status: AgentStatus,
  place: Place,
  version: string,
): string | undefined {
  const manager = sdkManagerOf(status)
  if (!manager || !versionSatisfiesRange(version, CURSOR_SDK_PACKAGE)) return undefined
  const spec = `'${CURSOR_SDK_PACKAGE.name}@${version.trim().replace(/^v/, '')}'`
  return manager === 'pnpm'
    ? guarded(place, 'pnpm', `pnpm add -g ${spec}`, NEEDS_PNPM)
    : guarded(place, 'npm', `npm install -g ${spec}`, NEEDS_NPM)
}

export const useSdkPackageOperationStore = create<{ pendingEnvKeys: readonly string[] }>(() => ({
  pendingEnvKeys: [],
}))

export const sdkPackageOperationKey = (environment: AgentEnvironment, hostId?: string) =>
  [hostId, agentEnvironmentKey(environment)].join('\0')

/**
 * Reserves Cursor's npm package for an installation or update. Call the returned function afterwards. Returns
 * undefined if another installation is running in the same environment.
 */
export function beginSdkPackageOperation(
  environment: AgentEnvironment,
  hostId?: string,
): (() => void) | undefined {
  const key = sdkPackageOperationKey(environment, hostId)
  const { getState, setState } = useSdkPackageOperationStore
  if (getState().pendingEnvKeys.includes(key)) return undefined
  setState({ pendingEnvKeys: [...getState().pendingEnvKeys, key] })
  return () => setState({ pendingEnvKeys: getState().pendingEnvKeys.filter((other) => other !== key) })
}

function sdkManagerOf({ runtimeVariants }: AgentStatus): 'npm' | 'pnpm' | undefined {
  const source = runtimeVariants?.sdk?.installationSource ?? ''
  if (source === 'global-pnpm') return 'pnpm'
  return ['global-npm', 'global-explicit', 'global-inferred'].includes(source) ? 'npm' : undefined
}

/**
 * Returns a command that first checks whether the tool is installed. If not, the command prints the message
 * and fails.
 */
function guarded({ location }: Place, tool: string, command: string, message: string): string {
  return location.kind === 'windows'
    ? `if (Get-Command ${tool} -ErrorAction SilentlyContinue) { ${command} } else { throw '${message}' }`
    : `if command -v ${tool} >/dev/null 2>&1; then ${command}; else echo '${message}'; false; fi`
}
