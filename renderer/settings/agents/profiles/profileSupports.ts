/*
 * Defines, agent by agent, how the input for a new profile becomes a profile record, which extra
 * field the form asks for and what the row and the removal text show. PROFILE_SUPPORTS indexes
 * these definitions by their driver. From that table, listProfileHarnesses picks the installed
 * agents that have an addProfile entry, which holds the dialog's label and order. Gemini, Devin
 * and Cursor have no such entry, so they don't appear in that list.
 */
import type { AgentProfile } from '../../../contracts/records/agents/agentProfile.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { msg, t } from '../../../frame/text/t.ts'
import type { AgentHostAdapter } from '../host/createAgentHostAdapter.ts'
import { OLLAMA_ADDRESS } from '../ollama/ollamaRules.ts'
import {
  ClaudeProfileSubtitle,
  CodexProfileSubtitle,
  CursorProfileSubtitle,
  DevinProfileSubtitle,
  GeminiProfileSubtitle,
  OpencodeProfileSubtitle,
} from './profileSubtitles.tsx'
import type { ProfileHarness, ProfileSupport } from './profileSupport.ts'

const OLLAMA_ENDPOINT = `${OLLAMA_ADDRESS}/v1`

/**
 * For the id "work", this gives "~/.claude-work". It fills the form's placeholder and is also the
 * folder of a profile that uses a local model.
 */
const claudeFolder = (id: string) => `~/.claude-${id}`
export const geminiDefaultHomeDir = (id: string) => `~/.gemini-${id}`

const removalBody = (name: string) =>
  t(
    "{name} and its stored keys will be removed, and its threads can't be continued. Its files stay on disk.",
    {
      name,
    },
  )

export const CLAUDE_PROFILES: ProfileSupport = {
  driver: 'claude',
  description: msg('Run Claude with another account, another provider or a local model.'),
  addProfile: {
    label: msg('Claude'),
    order: 1,
    local: {
      // The address must not end with "/v1", because Claude itself appends that.
      ollamaEndpoint: OLLAMA_ADDRESS,
      // The local route comes without a field value, so the folder has to be derived from the id.
      createPayload: (profile, local) => ({
        ...profile,
        driver: 'claude',
        config: { configDir: claudeFolder(profile.id), local },
      }),
      modelHint: msg('A model that can call tools, on a server that supports <code>/v1/messages</code>.'),
    },
  },
  field: { ariaLabel: msg('Configuration folder'), placeholderFor: claudeFolder },
  // Takes field out before spreading the rest, so that the raw input ends up only in config and
  // not as an extra property of the record.
  createPayload: ({ field, ...profile }) => ({ ...profile, driver: 'claude', config: { configDir: field } }),
  RowSubtitle: ClaudeProfileSubtitle,
  removalBody,
}

export const CODEX_PROFILES: ProfileSupport = {
  driver: 'codex',
  description: msg('Run Codex with another account or a local model.'),
  addProfile: {
    label: msg('Codex'),
    order: 2,
    local: {
      ollamaEndpoint: OLLAMA_ENDPOINT,
      // A profile with a local model carries only the route and no homeDir. The other
      // createPayload below does the reverse.
      createPayload: (profile, local) => ({ ...profile, driver: 'codex', config: { local } }),
      modelHint: msg('A model that can call tools, on a server that supports <code>/v1/responses</code>.'),
    },
  },
  field: { ariaLabel: msg('Home folder'), placeholderFor: (id) => `~/.codex-${id}` },
  createPayload: ({ field, ...profile }) => ({ ...profile, driver: 'codex', config: { homeDir: field } }),
  RowSubtitle: CodexProfileSubtitle,
  removalBody,
}

export const OPENCODE_PROFILES: ProfileSupport = {
  driver: 'opencode',
  description: msg('Run OpenCode with its own sign-ins, or on one local model.'),
  addProfile: {
    label: msg('OpenCode'),
    order: 0,
    local: {
      ollamaEndpoint: OLLAMA_ENDPOINT,
      // The route's properties go directly into config, beside connection, whereas Claude and
      // Codex nest them under local.
      createPayload: (profile, route) => ({
        ...profile,
        driver: 'opencode',
        config: { connection: 'local', ...route },
      }),
      modelHint: msg("The model's name on the server, without the prefix <code>ollama/</code>."),
    },
  },
  // Picks the two properties by name, because the argument also contains field, for which OpenCode
  // has no input.
  createPayload: ({ id, displayName }) => ({
    id,
    displayName,
    driver: 'opencode',
    config: { connection: 'agent' },
  }),
  RowSubtitle: OpencodeProfileSubtitle,
  removalBody,
}

export const GEMINI_PROFILES: ProfileSupport = {
  driver: 'gemini',
  description: msg('Run Gemini with another account and its own home folder.'),
  field: { ariaLabel: msg('Home folder'), placeholderFor: geminiDefaultHomeDir },
  createPayload: ({ field, ...profile }) => ({ ...profile, driver: 'gemini', config: { homeDir: field } }),
  RowSubtitle: GeminiProfileSubtitle,
  removalBody,
}

export const DEVIN_PROFILES: ProfileSupport = {
  driver: 'devin',
  description: msg('Run Devin with another sign-in, for another organisation, or in the cloud.'),
  createPayload: ({ id, displayName }) => ({
    id,
    displayName,
    driver: 'devin',
    config: { format: 2, auth: { kind: 'isolated-owner' } },
  }),
  RowSubtitle: DevinProfileSubtitle,
  removalBody,
}

export const CURSOR_PROFILES: ProfileSupport = {
  driver: 'cursor',
  description: msg("Run Cursor with another account's API key."),
  field: { ariaLabel: msg('API key'), placeholder: msg('API key'), required: true, secret: true },
  // Drops the typed key, so that the record itself doesn't contain it. The key reaches the host
  // separately, through onCreated.
  createPayload: ({ id, displayName }) => ({ id, displayName, driver: 'cursor', config: {} }),
  // Needs the created instance, because the key is saved under its id and merged with its
  // environment.
  onCreated: ({ settingsHost, instance, field }) => saveCursorProfileKey(settingsHost, instance, field),
  RowSubtitle: CursorProfileSubtitle,
  removalBody,
}

/**
 * Stores the API key of a Cursor profile. The host replaces all variables at once, so send the others back
 * unchanged.
 */
export function saveCursorProfileKey(
  host: AgentHostAdapter,
  { id, environment }: AgentProfile,
  value: string,
) {
  // The key comes after the spread, so it replaces an earlier CURSOR_API_KEY while the other
  // variables keep their values. If the profile has no environment yet, the spread adds nothing.
  return host.setProfileEnvironment({
    instanceId: id,
    environment: { ...environment, CURSOR_API_KEY: { value, sensitive: true } },
  })
}

/**
 * The keys come from the supports themselves, so two supports with the same driver would leave
 * only the later one.
 */
export const PROFILE_SUPPORTS: Readonly<Record<string, ProfileSupport>> = Object.fromEntries(
  [CLAUDE_PROFILES, CODEX_PROFILES, OPENCODE_PROFILES, GEMINI_PROFILES, DEVIN_PROFILES, CURSOR_PROFILES].map(
    (support) => [support.driver, support],
  ),
)

/**
 * Lists the installed agents for which the dialog can create a profile. Agents that aren't installed have no
 * page that would show the new profile.
 */
export function listProfileHarnesses(
  statuses: readonly Pick<AgentStatus, 'kind' | 'installed'>[],
): ProfileHarness[] {
  // Compares the whole kind, so "claude:work" alone doesn't make Claude count as installed. The
  // flatMap drops supports without addProfile while it builds the entries. If Codex (order 2) and
  // Claude (order 1) are installed, the result is Claude, then Codex.
  return Object.values(PROFILE_SUPPORTS)
    .filter(({ driver }) => statuses.some(({ kind, installed }) => installed && kind === driver))
    .flatMap((support) =>
      support.addProfile ? { ...support.addProfile, driver: support.driver, support } : [],
    )
    .toSorted((a, b) => a.order - b.order)
}
