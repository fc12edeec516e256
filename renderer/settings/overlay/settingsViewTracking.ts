/*
 * Builds the view definitions that usage statistics receive for settings pages, one function for
 * the application's sections and one for a project's. Both use the same two event names, so the
 * scope property and the prefix of the key tell them apart.
 */
import { analyticsProviderKind } from '../../frame/telemetry/analyticsValues.ts'
import type { ViewDefinition } from '../../frame/telemetry/createViewTracker.ts'
import { agentKindOfSection, isAgentSection, type SettingsSectionId } from '../sections.ts'

const events = { seenEvent: 'settings.section_seen', durationEvent: 'settings.section_duration' }

/** Describes a page for usage statistics. For an agent's page, only the kind of agent is reported. */
export function settingsViewTracking(section: SettingsSectionId): ViewDefinition {
  const properties = { settings_section: section, settings_scope: 'application' }
  if (!isAgentSection(section)) return { key: `settings:${section}`, ...events, properties }
  // Agent pages whose kinds map to the same provider share one key, and `agent` replaces their
  // section id in the properties.
  const provider = analyticsProviderKind(agentKindOfSection(section))
  return {
    key: `settings:agent:${provider}`,
    ...events,
    properties: { ...properties, settings_section: 'agent', provider },
  }
}

export function projectSettingsViewTracking(section: string): ViewDefinition {
  const properties = { settings_section: section, settings_scope: 'project' }
  return { key: `project-settings:${section}`, ...events, properties }
}
