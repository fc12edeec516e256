import { lazy } from '../../contracts/kit.ts'
import * as z from 'zod'
import {
  AgentStatusReportSchema,
  SlashCommandReportSchema,
  type AgentStatusReport,
  type SlashCommandReport,
} from '../../contracts/records/agents/agentStatusReport.ts'
import {
  DesktopSettingsSchema,
  type DesktopSettings,
  type DesktopSettingsPatch,
} from '../../contracts/settings/desktopSettings.ts'
import type { SettingsWrite } from '../../contracts/settings/settingsWrite.ts'
import {
  isCatalogProjectCommand,
  ProjectCommandResultSchema,
  ProjectSettingsSchema,
  type ProjectCommand,
  type ProjectCommandResult,
  type ProjectSettings,
} from '../../contracts/records/projects/projectCommand.ts'
import { HEADERS } from '../../contracts/wire/names.ts'
import { apiPath, withQuery } from './apiPath.ts'
import { RemoteRequestError } from './errors.ts'
import { HostProcedureCalls } from './remoteProcedures.ts'
import type { CommandOptions } from './threads.ts'
import { TIME_LIMITS } from './timeLimits.ts'

const SettingsAnswerSchema = lazy(() => z.object({ settings: DesktopSettingsSchema }))

/** Requests for a host's projects, agents and settings. */
export class HostProjects extends HostProcedureCalls {
  /**
   * Sends a command about a project. With `bounded`, the host omits its project list from the answer, which
   * only hosts that declare `projectCommandResults` support.
   */
  async projectCommand(
    command: ProjectCommand,
    { commandId, result }: CommandOptions & { result?: 'bounded' } = {},
  ): Promise<ProjectCommandResult> {
    if (!commandId && isCatalogProjectCommand(command)) {
      throw new Error(
        'Catalog project commands require an explicit per-operation commandId so a retry is replayed instead of re-applied.',
      )
    }
    if (!commandId && result === 'bounded') {
      throw new Error(
        'The bounded project-command result mode requires an explicit per-operation commandId: only a receipt-guarded mutation may opt in.',
      )
    }
    const answer = await this.ask({
      method: 'POST',
      path: '/api/projects/command',
      body: command,
      headers: {
        ...(commandId && { [HEADERS.commandId]: commandId }),
        ...(result === 'bounded' && { [HEADERS.boundedResult]: '1' }),
      },
      mutation: commandId !== undefined,
      timeoutMs: command.kind === 'clone' ? TIME_LIMITS.clone : undefined,
      record: ProjectCommandResultSchema,
      label: 'project command',
    })
    if (result === 'bounded' && answer.projects) {
      throw new RemoteRequestError(
        'The host did not honor the bounded project-command result declaration; gate the declaration on capabilities.projectCommandResults v1.',
        500,
        'invalid_response',
        { requestPhase: 'dispatched', requestMayHaveCommitted: true },
      )
    }
    return answer
  }

  projectSettings(projectId: string): Promise<ProjectSettings> {
    const path = apiPath`/api/projects/${projectId}/settings`
    return this.ask({ path, record: ProjectSettingsSchema, label: 'project settings' })
  }

  agentStatuses({ omitSlashCommands }: { omitSlashCommands?: boolean } = {}): Promise<AgentStatusReport> {
    const path = withQuery('/api/agent-statuses', { slashCommands: omitSlashCommands ? '0' : undefined })
    return this.ask({ path, record: AgentStatusReportSchema, label: 'agent statuses' })
  }

  agentSlashCommands(agentKind: string): Promise<SlashCommandReport> {
    const path = apiPath`/api/agents/${agentKind}/slash-commands`
    return this.ask({ path, record: SlashCommandReportSchema, label: 'agent slash commands' })
  }

  async settings(): Promise<DesktopSettings> {
    const path = '/api/settings'
    return (await this.ask({ path, record: SettingsAnswerSchema, label: 'settings' })).settings
  }

  /** Changes the host's settings, and returns all of them. */
  async updateSettings(patch: SettingsWrite<DesktopSettingsPatch>): Promise<DesktopSettings> {
    const answer = await this.ask({
      method: 'POST',
      path: '/api/settings',
      body: patch,
      record: SettingsAnswerSchema,
      label: 'settings',
    })
    return answer.settings
  }
}
