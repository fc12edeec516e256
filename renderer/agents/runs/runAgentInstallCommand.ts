import type { Project } from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { prefixCommandEnv } from './runCommandLines.ts'
import { resolveLoginProject, startTerminalRun } from './startTerminalRun.ts'

export type AgentInstallRequest = {
  label: string
  command: string | ((project: Project) => string)
  env?: Record<string, string>
  project?: Project
  /** Updates run in the background, without a visible terminal. */
  purpose?: 'install' | 'update'
  onCommandComplete?: (exitCode: number) => void
}

/** Returns whether the command was started. */
export function runAgentInstallCommand(request: AgentInstallRequest): boolean {
  const { label, command, purpose = 'install', project = resolveLoginProject() } = request
  if (!project) {
    toast.warning(
      t(
        purpose === 'update'
          ? 'Add a project first: the update needs a folder to run in.'
          : 'Add a project first: the installation needs a folder to run in.',
      ),
    )
    return false
  }
  const text = typeof command === 'string' ? command : command(project)
  startTerminalRun({
    label,
    project,
    purpose,
    command: prefixCommandEnv(text, request.env, project.location.kind === 'windows'),
    startFailure: t("The command for {label} couldn't start.", { label }),
    onSettled: (exitCode) => request.onCommandComplete?.(exitCode),
  })
  return true
}

/** Resolves to true if the command ran and succeeded. */
export function runAgentUpdateCommand(project: Project, label: string, command: string): Promise<boolean> {
  return new Promise((resolve) => {
    const onCommandComplete = (exitCode: number) => resolve(exitCode === 0)
    if (!runAgentInstallCommand({ label, command, project, purpose: 'update', onCommandComplete }))
      resolve(false)
  })
}
