import type { Project } from '../../../contracts/records/projects/project.ts'
import { findServer, projectConnectionKey } from '../../../projects/machines/machine.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { currentPlatform } from '../../../runtime/values/platform.ts'
import type { InstallerAddresses } from './installerAddresses.ts'
import type { InstallCommand } from './runtimeSlots.ts'

/** The ways to install one agent. The command uses the first one whose tool exists on the machine. */
export type Installers = {
  scripts?: InstallerAddresses | undefined
  /** The shell that runs the vendor's install script on Linux and macOS. */
  shell?: 'sh' | 'bash'
  /** The arguments after `brew install`. Used on macOS only. */
  brew?: string
  winget?: string
  npm?: string
  /** A command to run after the npm install, on Linux only. */
  afterNpm?: string
  /** Printed when the npm install fails. It is put between single quotes, so it must not contain any. */
  npmFailure?: string
  /** The installation tool to try first, such as npm. */
  prefer?: Tool
}

/** The display names of the tools, in the order in which they are tried. */
const TOOL_NAMES = {
  irm: 'PowerShell Invoke-RestMethod',
  curl: 'curl',
  'curl.exe': 'curl',
  brew: 'Homebrew',
  winget: 'WinGet',
  npm: 'Node.js/npm',
}
type Tool = keyof typeof TOOL_NAMES
type Platform = 'linux' | 'win32' | 'darwin'

export function installCommandOf(installers: Installers, name = 'this agent'): InstallCommand {
  return (project) => {
    const platform = installPlatformOf(project)
    const actions = actionsOn(platform, installers)
    const tools = (Object.keys(TOOL_NAMES) as Tool[]).filter((tool) => actions[tool])
    if (tools.length === 0) return undefined
    const ordered = tools.toSorted(
      (a, b) => Number(b === installers.prefer) - Number(a === installers.prefer),
    )
    // Make the command fail if there is no usable tool. After a success, the terminal closes, which would
    // hide the message about the missing tool.
    if (platform === 'win32') {
      const steps = ordered.map(
        (tool) => `if (Get-Command ${tool} -ErrorAction SilentlyContinue) { ${actions[tool]} }`,
      )
      return `${steps.join(' else')} else { throw '${noInstallerText(tools)}' }`
    }
    const steps = ordered.map((tool) => `if command -v ${tool} >/dev/null 2>&1; then ${actions[tool]};`)
    const text = tools.length === 1 ? toolRequiredText(tools[0]!, name) : noInstallerText(tools)
    return `${steps.join(' el')} else printf '${text}\\n' >&2; false; fi`
  }
}

export function installPlatformOf(project: Project): Platform {
  if (project.location.kind !== 'posix') return project.location.kind === 'windows' ? 'win32' : 'linux'
  const hostId = projectConnectionKey(project)
  const platform = hostId ? findServer(remoteServers.getState().servers, hostId)?.platform : currentPlatform()
  return platform === 'win32' || platform === 'darwin' ? platform : 'linux'
}

/**
 * Installs opencode into its own folder, without running the install scripts of its dependencies. The last
 * step checks that it starts.
 */
export const opencodeInstallCommand: InstallCommand = (project) => {
  const isWindows = installPlatformOf(project) === 'win32'
  const prefix = `${isWindows ? '$env:USERPROFILE' : '$HOME'}/.opencode2`
  const cli = `${prefix}/node_modules/opencode-ai`
  const steps = [
    `npm install --ignore-scripts --include=optional --prefix "${prefix}" opencode-ai@latest`,
    `npm --prefix "${cli}" run postinstall`,
    `${isWindows ? '& ' : ''}"${cli}/bin/opencode.exe" --version`,
  ]
  if (!isWindows) return steps.join(' && ')
  return `$ErrorActionPreference = "Stop"; ${steps.join('; if ($LASTEXITCODE -ne 0) { exit $LASTEXITCODE }; ')}; exit $LASTEXITCODE`
}

function actionsOn(
  platform: Platform,
  installers: Installers,
): Partial<Record<Tool, string | false | undefined>> {
  const {
    scripts: { sh, ps1, cmd } = {},
    shell = 'bash',
    brew,
    winget,
    npm,
    afterNpm,
    npmFailure,
  } = installers
  const explains =
    platform === 'win32'
      ? `; if ($LASTEXITCODE -ne 0) { throw '${npmFailure}' }`
      : ` || { printf '${npmFailure}\\n' >&2; false; }`
  const byNpm =
    npm &&
    `npm install -g ${npm}${platform === 'linux' && afterNpm ? ` && ${afterNpm}` : ''}${npmFailure ? explains : ''}`
  if (platform === 'win32') {
    return {
      irm: ps1 && `irm ${ps1} -ErrorAction Stop | iex`,
      'curl.exe': cmd && `cmd /c "curl -fsSL ${cmd} -o install.cmd && install.cmd && del install.cmd"`,
      winget: winget && `winget install ${winget}`,
      npm: byNpm,
    }
  }
  return {
    // Downloads to a file first: with `curl | sh`, a failed or partial download would count as a success.
    curl:
      sh &&
      `( installer=$(mktemp) && trap 'rm -f "$installer"' EXIT && curl -fsSL ${sh} -o "$installer" && ${shell} "$installer" )`,
    brew: platform === 'darwin' && brew && `brew install ${brew}`,
    npm: byNpm,
  }
}

function noInstallerText(tools: readonly Tool[]): string {
  const names = new Intl.ListFormat('en', { type: 'disjunction' }).format(
    tools.map((tool) => TOOL_NAMES[tool]),
  )
  return `No supported installer found. Install ${names} first, then refresh detected agents.`
}

function toolRequiredText(tool: Tool, name: string): string {
  const remedy = tool === 'curl' ? 'Install curl' : `Install ${TOOL_NAMES[tool]} first`
  return `${tool} is required to install ${name}. ${remedy}, then refresh detected agents.`
}
