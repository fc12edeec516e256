/*
 * Lets the user choose which of two runtimes the host uses for Cursor, and manage the SDK package,
 * the API key and the profiles. `describeRuntime` condenses the agent statuses into one summary
 * for each runtime, and the cards, hints and key descriptions are built from those summaries. For
 * a profile kind, the panel shows the profile's name and key instead of the choice, since profiles
 * run through the SDK. Changes are saved through the host or the shared settings store, and the
 * key row and the cards rediscover the agent afterwards.
 */
import { Check } from 'lucide-react'
import { type ReactNode, useId, useState } from 'react'
import { cursorRuntimeStatus } from '../../../../composer/providers/cursor/cursorPackages.ts'
import type { AgentProfile } from '../../../../contracts/records/agents/agentProfile.ts'
import type { AgentStatus } from '../../../../contracts/records/agents/agentStatus.ts'
import { useSharedSettingsStore } from '../../../../contracts/settings/sharedSettingsStore.ts'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { SettingsBadge, SettingsRow } from '../../../../frame/controls/SettingsForm.tsx'
import {
  useAgentHostAdapter,
  useAgentKindSettings,
  useAgentProfiles,
  useCanEditAgentSettings,
} from '../../host/agentHostContext.tsx'
import { AgentProfileList } from '../../profiles/AgentProfileList.tsx'
import { ProfileGate, saveProfile } from '../../profiles/ProfileGate.tsx'
import { isProfileNameTaken, profileIdOf, profileName } from '../../profiles/profileNames.ts'
import { CURSOR_PROFILES, saveCursorProfileKey } from '../../profiles/profileSupports.ts'
import { RadioCard } from '../../profiles/RadioCard.tsx'
import { Hint, PanelForm, PanelSection, PlainInput } from '../../shared/panelParts.tsx'
import { usePendingAction } from '../../shared/usePendingAction.ts'
import type { AgentPanelProps } from '../agentPanelProps.ts'
import { CursorApiKeyRow } from './CursorApiKeyRow.tsx'
import { CursorSdkPackageRow } from './CursorSdkPackageRow.tsx'

/**
 * These ids are also the keys of `runtimeVariants` and the start of the `acpInstalled` and
 * `sdkInstalled` field names in `describeRuntime`, so they can't be renamed on their own.
 */
type Runtime = 'acp' | 'sdk'

export function CursorSettingsPanel(props: AgentPanelProps) {
  const { agentKind, statuses, wslDistros, installRows } = props
  const host = useAgentHostAdapter()
  const settings = useAgentKindSettings(agentKind)
  const canEdit = useCanEditAgentSettings()
  // Groups the radio inputs under a name that is unique to this panel, so two mounted panels don't
  // share one selection.
  const groupName = useId()
  const acp = describeRuntime(statuses, 'acp')
  const sdk = describeRuntime(statuses, 'sdk')
  // One status that lists the setting as unused is enough. The SDK package row then gives way to a
  // hint, and the key field no longer depends on an installed SDK.
  const lacksSdk = statuses.some(({ unusedSettings }) => unusedSettings?.includes('structuredRuntime'))
  const refresh = () => host.rediscoverAgents(wslDistros, { agentKinds: [agentKind] })
  const sdkPackage = lacksSdk ? (
    <Hint>{t("This host runs Cursor's own program instead of the SDK, and passes the API key to it.")}</Hint>
  ) : (
    <CursorSdkPackageRow agentKind={agentKind} status={sdk.status} wslDistros={wslDistros} />
  )

  // This return must stay below the hooks above, so that they run in the same order for both kinds
  // of page. The stored name serves as the React key, so when it changes, the fields are mounted
  // again without their unsaved input.
  if (profileIdOf(agentKind))
    return (
      <div className="space-y-6">
        <ProfileGate agentKind={agentKind}>
          {(instance) => (
            <CursorProfileFields
              key={profileName(instance)}
              instance={instance}
              keyDescription={(lacksSdk ? acp : sdk).signIn}
              refresh={refresh}
            />
          )}
        </ProfileGate>
        <PanelSection
          title={t('Cursor SDK')}
          description={lacksSdk ? undefined : t('Profiles run through the SDK, which they all share.')}
        >
          {!lacksSdk && <Hint>{[sdk.line, sdk.detail].filter(Boolean).join(' · ')}</Hint>}
          {sdkPackage}
        </PanelSection>
      </div>
    )

  // An unset or unknown value counts as `acp`, so the choice always has one checked card.
  const runtime: Runtime = settings.structuredRuntime === 'sdk' ? 'sdk' : 'acp'
  const saveRuntime = (structuredRuntime: Runtime) =>
    host.saveAgentSettings(agentKind, { structuredRuntime }, { requireSuccess: true })

  // Removes the key before it changes the runtime, so a failed removal leaves the runtime alone.
  // The SDK can't be selected without a sign-in, so losing its key moves the agent back to `acp`.
  async function saveKey(key: string) {
    await useSharedSettingsStore.getState().setAgentSecretSetting(agentKind, 'sdkApiKey', key)
    if (key === '' && runtime === 'sdk') await saveRuntime('acp')
  }

  // The checked card follows the stored setting and not the click, so a failed save leaves the
  // earlier choice in place. The `catch` covers the save and the rediscovery after it.
  const card = (
    id: Runtime,
    label: string,
    { line, detail, isSelectable }: typeof acp,
    footer: ReactNode,
  ) => (
    <RadioCard
      name={groupName}
      value={id}
      checked={runtime === id}
      disabled={!canEdit || !isSelectable}
      title={
        <>
          {label}
          {runtime === id && <SettingsBadge>{t('In use')}</SettingsBadge>}
        </>
      }
      footer={footer}
      onChange={() => void saveRuntime(id).then(refresh).catch(showFailure)}
    >
      <span>{line}</span>
      <span>{detail}</span>
    </RadioCard>
  )

  // A key is accepted once the SDK is installed, or straight away on a host that passes the key to
  // Cursor's own program.
  const takesKey = sdk.isInstalled || lacksSdk
  // The description below gives the first obstacle: secrets that can't be edited here, then a
  // missing SDK. Without either, it shows this text.
  const keyState = lacksSdk ? t('Can be used instead of a sign-in.') : sdk.signIn
  return (
    <div className="space-y-6">
      <PanelSection
        title={t('Runs in')}
        description={t('How the host runs Cursor. Each option is installed and signed in separately.')}
      >
        <div role="radiogroup" aria-label={t('Runs in')} className="space-y-2">
          {card('acp', t('Cursor CLI (ACP)'), acp, installRows)}
          {card(
            'sdk',
            t('Cursor SDK'),
            sdk,
            <>
              {sdkPackage}
              <CursorApiKeyRow
                description={
                  host.canEditSecrets
                    ? takesKey
                      ? keyState
                      : t('Install the SDK first.')
                    : t('Set it in the desktop window on that machine, or use a profile.')
                }
                isStored={host.canEditSecrets && Boolean(settings.sdkApiKey)}
                isEnabled={host.canEditSecrets && takesKey}
                canClear
                onSave={saveKey}
                refresh={refresh}
              />
            </>,
          )}
        </div>
      </PanelSection>
      <AgentProfileList support={CURSOR_PROFILES} {...props} />
    </div>
  )
}

/**
 * Summarises one runtime across all the environments that report the agent. An empty list is
 * allowed and gives "Not installed" with an unknown sign-in.
 */
function describeRuntime(statuses: readonly AgentStatus[], runtime: Runtime) {
  const has = (each: AgentStatus | undefined) => cursorRuntimeStatus(each)[`${runtime}Installed`]
  // Prefers an environment that has this runtime. If Windows has just the CLI and a WSL distro has
  // the SDK, the two cards describe different environments. The first status is a fallback and may
  // lack the runtime, so `isInstalled` is checked again below.
  const status = statuses.find(has) ?? statuses[0]
  // If the host doesn't report the agent's programs separately, the agent's status describes the `acp`
  // program.
  const facts = status?.runtimeVariants?.[runtime] ?? (runtime === 'acp' ? status : undefined)
  // False for `acp`, and possibly undefined or empty for `sdk`. The `filter(Boolean)` below drops
  // such values, so the text is "Signed in" or "Signed in · " and the account.
  const account = runtime === 'sdk' && facts?.providerMetadata?.authenticatedAs?.trim()
  // Builds the three texts and picks one by the sign-in state. Missing facts or a missing state
  // select `unknown`, so an unreported runtime isn't shown as signed out.
  const signIn = {
    authenticated: [t('Signed in'), account].filter(Boolean).join(' · '),
    missing: runtime === 'sdk' ? t('No API key') : t('Not signed in'),
    unknown: t('Sign-in unknown'),
  }[facts?.authState ?? 'unknown']
  const { models = [], modes = [] } = facts?.capabilities ?? {}
  // Modes other than `agent` and `plan` are labelled "Ask", so a new mode needs its own case here.
  const modeNames = modes.map((mode) =>
    mode === 'agent' ? t('Agent') : mode === 'plan' ? t('Plan') : t('Ask'),
  )
  // With 12 models and the modes `agent` and `plan`, this gives "12 models · Modes: Agent, Plan".
  // Without models the whole detail is left out, including the modes.
  const detail = [
    t('{count, plural, one {# model} other {# models}}', { count: models.length }),
    modes.length > 0 && t('Modes: {modes}', { modes: modeNames.join(', ') }),
  ]
  const isInstalled = has(status)
  // The CLI can be selected as soon as it is installed, even when signed out. The SDK must also be
  // authenticated, so its key has to be entered before its card can be chosen.
  return {
    status,
    isInstalled,
    isSelectable: isInstalled && (runtime === 'acp' || facts?.authState === 'authenticated'),
    signIn,
    line: isInstalled ? `${t('Installed')} · ${signIn}` : t('Not installed'),
    detail: models.length > 0 ? detail.filter(Boolean).join(' · ') : undefined,
  }
}

type FieldsProps = { instance: AgentProfile; keyDescription: string; refresh: () => Promise<unknown> }

function CursorProfileFields({ instance, keyDescription, refresh }: FieldsProps) {
  const host = useAgentHostAdapter()
  const current = profileName(instance)
  // Undefined until the user types. Until then, the field shows the name that the host has stored, which
  // another window may change.
  const [typedName, setName] = useState<string>()
  const name = typedName ?? current
  const [saving, run] = usePendingAction()
  // Compares with the names of other profiles of the same driver. The profile's own id is passed
  // along, so its current name doesn't count as taken.
  const isTaken = isProfileNameTaken(name, instance.driver, useAgentProfiles(), instance.id)
  const canSave = host.isOnline && name.trim() !== '' && name.trim() !== current && !isTaken
  // The form calls this on submit, whatever the state of the button, so the check is repeated
  // here.
  async function rename() {
    if (!canSave) return
    await run('rename', () => saveProfile(host, instance, { displayName: name.trim() }))
    // Clears the typed name only if it is still the submitted one. If "Work" was submitted and the
    // field says "Work 2" by the time the save ends, the newer text stays.
    setName((now) => (now === typedName ? undefined : now))
  }
  return (
    <PanelSection title={t('Profile')} description={t('It signs in with its own API key.')}>
      <SettingsRow
        title={t('Name')}
        description={
          isTaken ? (
            <span className="text-danger">{t('Another profile has this name.')}</span>
          ) : (
            t('Shown in menus and on threads.')
          )
        }
      >
        <PanelForm className="flex gap-1" isEdited={name.trim() !== current} onSubmit={rename}>
          <PlainInput
            aria-label={t('Name')}
            className="w-52"
            value={name}
            onChange={({ target }) => setName(target.value)}
          />
          <IconButton
            type="submit"
            label={t('Save name')}
            isDisabled={!canSave}
            isPending={saving !== undefined}
          >
            <Check />
          </IconButton>
        </PanelForm>
      </SettingsRow>
      <CursorApiKeyRow
        description={keyDescription}
        isStored={Boolean(instance.environment?.CURSOR_API_KEY?.value)}
        isEnabled={host.isOnline}
        onSave={(key) => saveCursorProfileKey(host, instance, key)}
        refresh={refresh}
      />
    </PanelSection>
  )
}
