import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'

export type AgentUpdateCommand = {
  binary: string
  args: string[]
  strategy: 'built-in' | 'brew' | 'winget' | 'pnpm-global' | 'bun-global' | 'npm-global' | 'installer'
}
type Installation = Pick<AgentStatus, 'update' | 'executablePath' | 'envKind'>

const HOMEBREW =
  /\/(homebrew|usr\/local|\.linuxbrew)\/(cellar|caskroom)\/|^\/(opt\/homebrew|home\/linuxbrew\/\.linuxbrew)\/bin\//
const WINGET = /\/winget\/packages\/|\/users\/[^/]+\/appdata\/local\/microsoft\/winget\//
const PNPM = /\/\.pnpm\/|(^|\/)pnpm(\/|$)/
const BUN = /\/\.bun\/(bin|install\/global)\//
const NODE =
  /\/(node_modules|\.npm-global|appdata\/roaming\/(npm|fnm)|appdata\/local\/fnm_multishells|n\/versions|\.nvm\/versions\/node|\.volta|\.fnm|asdf\/installs\/nodejs)\//

/**
 * Returns the command that updates an agent. This is usually the agent's own update command, otherwise that
 * of the package manager by which it was installed, which is detected from the path of its program.
 */
export function resolveAgentUpdateCommand(installation: Installation): AgentUpdateCommand | undefined {
  const { update, envKind } = installation
  if (!update) return undefined
  const managed = byPackageManager(installation)
  const isWindows = envKind === 'windows'
  const isPreferred =
    isWindows && update.preferPackageManagerOnWindows?.some((each) => each === managed?.strategy)
  if (update.builtIn && !isPreferred) return { ...update.builtIn, strategy: 'built-in' }
  if (managed) return managed
  if (update.installer) return { ...update.installer[isWindows ? 'windows' : 'posix'], strategy: 'installer' }
  return byNpm(installation) ?? (update.brew ? byBrew(update.brew) : undefined)
}

export const formatCommandLine = ({ binary, args }: AgentUpdateCommand): string => [binary, ...args].join(' ')

function byPackageManager(installation: Installation): AgentUpdateCommand | undefined {
  const { brew, homebrewCask, winget, npm } = installation.update ?? {}
  const path = (installation.executablePath ?? '').replaceAll('\\', '/').toLowerCase()
  if (brew && HOMEBREW.test(path)) return byBrew(brew)
  if (homebrewCask && HOMEBREW.test(path)) return byBrew('--cask', homebrewCask)
  if (winget && WINGET.test(path) && installation.envKind === 'windows') {
    return {
      binary: 'winget',
      args: ['upgrade', '--id', winget, '--silent', '--accept-package-agreements'],
      strategy: 'winget',
    }
  }
  if (npm && PNPM.test(path))
    return { binary: 'pnpm', args: ['add', '-g', `${npm}@latest`], strategy: 'pnpm-global' }
  if (npm && BUN.test(path))
    return { binary: 'bun', args: ['i', '-g', `${npm}@latest`], strategy: 'bun-global' }
  return NODE.test(path) ? byNpm(installation) : undefined
}

const byBrew = (...args: string[]): AgentUpdateCommand => ({
  binary: 'brew',
  args: ['upgrade', ...args],
  strategy: 'brew',
})

function byNpm({ update, envKind }: Installation): AgentUpdateCommand | undefined {
  if (!update?.npm) return undefined
  const more = envKind === 'windows' ? (update.windowsNpmInstallArgs ?? []) : []
  return { binary: 'npm', args: ['install', '-g', `${update.npm}@latest`, ...more], strategy: 'npm-global' }
}
