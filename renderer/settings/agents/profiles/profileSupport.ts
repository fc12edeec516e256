import type { ComponentType } from 'react'
import type { AgentProfile } from '../../../contracts/records/agents/agentProfile.ts'
import type { LocalModelRoute } from '../../../contracts/records/agents/agentProfileConfig.ts'
import type { Message } from '../../../frame/text/t.ts'
import type { AgentHostAdapter } from '../host/createAgentHostAdapter.ts'

/** How the profiles of one agent are created and listed. */
export type ProfileSupport = {
  driver: string
  description: Message
  /** If set, the user creates a profile in a dialog. Otherwise, the list of profiles has a row for that. */
  addProfile?: { label: Message; order: number; local?: LocalRouteSupport }
  /** An additional input in the form for a new profile. */
  field?: {
    ariaLabel: Message
    placeholder?: Message
    /** Shown as the field's placeholder, and used as its value if the field stays empty. */
    placeholderFor?: (id: string) => string
    required?: boolean
    secret?: boolean
  }
  createPayload: (profile: NewProfile & { field: string }) => AgentProfile
  onCreated?: (created: {
    instance: AgentProfile
    field: string
    settingsHost: AgentHostAdapter
  }) => Promise<unknown>
  RowSubtitle: ComponentType<{ instance: AgentProfile }>
  removalBody: (name: string) => string
}

export type LocalRouteSupport = {
  ollamaEndpoint: string
  createPayload: (profile: NewProfile, route: LocalModelRoute) => AgentProfile
  modelHint: Message
}

export type ProfileHarness = { driver: string; label: Message; support: ProfileSupport }

type NewProfile = { id: string; displayName: string }
