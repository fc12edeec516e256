import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { prefixCommandEnv } from './runCommandLines.ts'
import { resolveLoginProject, startTerminalRun } from './startTerminalRun.ts'
import { watchSignInUrls } from './watchSignInUrls.ts'

export type AgentLoginRequest = {
  label: string
  command: string
  env?: Record<string, string>
  project?: Project
  /**
   * Pass this if the sign-in command doesn't exit by itself, so that the end of the sign-in can still be
   * detected.
   */
  status?: AgentStatus
  onCommandComplete?: (exitCode: number) => void
}

/** Makes a program inside WSL print its link instead of opening a browser there. */
const WITHOUT_BROWSER = { BROWSER: '/bin/true', DISPLAY: '', WAYLAND_DISPLAY: '' }

/** Returns whether the command was started. */
export function runAgentLoginCommand(request: AgentLoginRequest): boolean {
  const { label, status, project = resolveLoginProject() } = request
  if (!project) {
    toast.warning(t('Add a project first: the sign-in needs a folder to run in.'))
    return false
  }
  const { kind } = project.location
  const env = { ...request.env, ...(kind === 'wsl' && WITHOUT_BROWSER) }
  const run = startTerminalRun({
    label,
    project,
    agent: status,
    purpose: 'login',
    command: `${kind === 'windows' ? 'Clear-Host' : 'clear'}; ${prefixCommandEnv(request.command, env, kind === 'windows')}`,
    startFailure: t("The sign-in to {label} couldn't start.", { label }),
    onSettled(exitCode) {
      stopOpeningLinks?.(exitCode !== -1)
      request.onCommandComplete?.(exitCode)
    },
  })
  const isGemini = label.trim().toLowerCase() === 'gemini' || /^\s*gemini(\s|$)/.test(request.command)
  const stopOpeningLinks = kind === 'wsl' && !isGemini ? watchSignInUrls(run.shellId, run.hostKey) : undefined
  return true
}
