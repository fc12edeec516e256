/*
 * Lists the Devin profiles, or edits one of them when the agent kind carries a profile id. The
 * editor turns the stored configuration into a form, keeps all edits in local state and builds a
 * configuration again on save. A save is confirmed against what the host stored before the form
 * counts as unchanged. Depending on the chosen sign-in and runtime, the editor also shows the
 * profiles whose sign-in can be borrowed, sign-in buttons for the profile itself, or the defaults
 * for cloud sessions.
 */
import { useState } from 'react'
import { agentLoginEnv } from '../../../../agents/agentSignIn.ts'
import { type AgentProfile, agentProfileKind } from '../../../../contracts/records/agents/agentProfile.ts'
import type { AgentStatus } from '../../../../contracts/records/agents/agentStatus.ts'
import {
  isDevinLoginOwner,
  readDevinProfileConfig,
} from '../../../../contracts/records/agents/devinProfile.ts'
import { parseSharedSettings } from '../../../../contracts/settings/parseSharedSettings.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { FormError } from '../../../../frame/controls/FormError.tsx'
import { Select } from '../../../../frame/controls/select/Select.tsx'
import { TextField } from '../../../../frame/controls/TextField.tsx'
import { msg, t } from '../../../../frame/text/t.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { callHost } from '../../../../runtime/bridge.ts'
import { useAgentHostAdapter, useAgentProfiles } from '../../host/agentHostContext.tsx'
import type { AgentHostAdapter } from '../../host/createAgentHostAdapter.ts'
import { refreshProfileKind } from '../../host/refreshProfileKind.ts'
import { AgentProfileList } from '../../profiles/AgentProfileList.tsx'
import { ProfileGate, SaveButton } from '../../profiles/ProfileGate.tsx'
import { profileIdOf, profileName } from '../../profiles/profileNames.ts'
import { DEVIN_PROFILES } from '../../profiles/profileSupports.ts'
import {
  FIELD_PAIR_CLASS,
  Hint,
  MONO_FIELD_CLASS,
  PanelForm,
  PanelSection,
  Warning,
} from '../../shared/panelParts.tsx'
import { runLogin } from '../../shared/runLogin.ts'
import { usePendingAction } from '../../shared/usePendingAction.ts'
import type { AgentPanelProps } from '../agentPanelProps.ts'
import {
  type DevinCloudFault,
  type DevinCloudForm,
  type DevinProfileForm,
  buildDevinProfileConfig,
  devinFormFromConfig,
  isSameDevinConfig,
  validateDevinCloudForm,
} from './devinProfileForm.ts'

export function DevinSettingsPanel({ agentKind, statuses, onOpenProfile }: AgentPanelProps) {
  if (!profileIdOf(agentKind))
    return <AgentProfileList support={DEVIN_PROFILES} onOpenProfile={onOpenProfile} />
  return (
    <ProfileGate agentKind={agentKind}>
      {(instance) => <DevinProfileEditor instance={instance} statuses={statuses} />}
    </ProfileGate>
  )
}

type EditorProps = { instance: AgentProfile; statuses: readonly AgentStatus[] }

function DevinProfileEditor({ instance, statuses }: EditorProps) {
  const host = useAgentHostAdapter()
  const profiles = useAgentProfiles()
  // The name and the form are read from the profile once, on mount. A later change to the record
  // doesn't overwrite what the user is typing.
  const [name, setName] = useState(profileName(instance))
  const [form, setForm] = useState(() => devinFormFromConfig(instance.config))
  const [saving, run] = usePendingAction()
  // Compare with what was last saved here: the stored configuration has another format, so it can't show
  // whether the form has changed.
  const entered = JSON.stringify([name.trim(), form])
  // Starts out equal to the first `entered`, so a new form is unedited. The name is trimmed in it,
  // so a trailing space isn't an edit. Undoing a change by hand makes the texts equal again.
  const [saved, setSaved] = useState(entered)
  const view = readDevinProfileConfig(instance.config)
  // An unsupported format ends here, below the hooks, and shows no fields. An `invalid`
  // configuration goes on to the form with a warning above it, so the user can correct and save
  // it.
  if (view.status === 'unsupported-format') return <Warning>{view.reason}</Warning>

  // Merges into the form of the current render. Two calls in one event would both start from the
  // same form and the second would win, so fields that change together belong in one call.
  const change = (next: Partial<DevinProfileForm>) => setForm({ ...form, ...next })
  // A profile can't borrow its own sign-in, nor that of a profile that isn't a login owner. This
  // keeps references from forming a chain or a loop.
  const owners = Object.values(profiles).filter(
    (other) => other.driver === 'devin' && other.id !== instance.id && isDevinLoginOwner(other),
  )
  // Undefined if no owner was chosen, or if the chosen one has been removed or no longer has its
  // own sign-in. A shared sign-in can't be saved in that state.
  const owner = owners.find(({ id }) => id === form.ownerId)
  const isShared = form.authKind === 'owner-reference'
  // Anything but `cloud` means this machine. The form stores that choice as an empty string, and
  // the menu translates it to and from `local`.
  const isCloud = form.runtimeTarget === 'cloud'
  // Faults in the cloud defaults block saving just while the profile runs in the cloud. For a
  // local profile that section is hidden, so the user couldn't see what to correct.
  const canSave =
    host.isOnline &&
    name.trim() !== '' &&
    (!isShared || owner !== undefined) &&
    !(isCloud && validateDevinCloudForm(form.cloud).length > 0)
  // `saveAndVerify` throws if the host didn't keep the values, and the form then stays edited.
  // `entered` is the text from the moment of the submit, so anything typed during the save still
  // counts as an edit afterwards.
  const save = async () => {
    await saveAndVerify(host, instance, name.trim(), buildDevinProfileConfig(instance.config, form))
    setSaved(entered)
  }

  return (
    <PanelForm
      className="space-y-6"
      isEdited={entered !== saved}
      onSubmit={() => canSave && run('save', save)}
    >
      <PanelSection
        title={t('Profile')}
        description={t('How this profile signs in, and where it runs.')}
        actions={<SaveButton isDisabled={!canSave} isPending={saving !== undefined} />}
      >
        {view.status === 'invalid' && <Warning>{view.reason}</Warning>}
        <div className={FIELD_PAIR_CLASS}>
          <TextField label={t('Name')} value={name} onChange={setName} />
          <Choice
            label={t('Sign-in')}
            options={{
              'native-default': t('Main Devin sign-in'),
              'isolated-owner': t('Separate sign-in'),
              'owner-reference': t("Another profile's sign-in"),
            }}
            value={form.authKind}
            onChange={(authKind) => change({ authKind })}
          />
          {isShared && (
            <Choice
              label={t('Profile whose sign-in to use')}
              options={Object.fromEntries(owners.map((each) => [each.id, profileName(each)]))}
              value={form.ownerId}
              onChange={(ownerId) => change({ ownerId })}
            />
          )}
          <TextField
            label={t('Configuration file')}
            className={MONO_FIELD_CLASS}
            value={form.configPath}
            onChange={(configPath) => change({ configPath })}
          />
          <TextField label={t('Organisation')} value={form.orgId} onChange={(orgId) => change({ orgId })} />
          <Choice
            label={t(msg('Runs', 'verb: where a profile runs'))}
            options={{ local: t('On this machine'), cloud: t('In the cloud') }}
            value={isCloud ? 'cloud' : 'local'}
            onChange={(target) => change({ runtimeTarget: target === 'cloud' ? target : '' })}
          />
          {!isCloud && (
            <TextField
              label={t('Agent type')}
              placeholder={t('Default')}
              value={form.agentType}
              onChange={(agentType) => change({ agentType })}
            />
          )}
        </div>
        {form.authKind === 'native-default' && <Hint>{t('This profile uses the main Devin sign-in.')}</Hint>}
        {isShared && (
          <Hint>
            {owner
              ? t('Sign in and out on the page for {name}.', { name: profileName(owner) })
              : t('Choose a profile that has its own sign-in.')}
          </Hint>
        )}
        {form.authKind === 'isolated-owner' && <OwnSignIn statuses={statuses} />}
      </PanelSection>
      {isCloud && <DevinCloudDefaultsSection form={form.cloud} onChange={(cloud) => change({ cloud })} />}
    </PanelForm>
  )
}

/**
 * Saves the profile and checks the result, because an older host accepts fields that it doesn't support, but
 * doesn't store them.
 */
async function saveAndVerify(
  host: AgentHostAdapter,
  before: AgentProfile,
  displayName: string,
  config: AgentProfile['config'],
) {
  const answered = await host.updateProfile(before.id, { displayName, config })
  // For a local host, the settings are read again, so the check sees what was stored and not what
  // the update answered. For a remote host, the answer is what gets compared.
  const stored = host.isRemote
    ? answered
    : parseSharedSettings(await callHost('getSharedSettings')).agentInstances[before.id]
  // A profile missing from the settings fails the first comparison, so it is treated like one with
  // wrong values.
  if (stored?.displayName !== displayName || !isSameDevinConfig(stored.config, config)) {
    // Puts the old name and configuration back on a local host, so a partial save doesn't remain.
    // `allSettled` keeps a failed restore from replacing the error below. A remote profile isn't
    // restored.
    if (!host.isRemote)
      await Promise.allSettled([
        host.updateProfile(before.id, { displayName: before.displayName, config: before.config }),
      ])
    throw new Error(t("The host didn't save this profile's settings."))
  }
  // Runs after the check, so the agent is refreshed with settings that are known to be stored. The
  // success message waits for the refresh.
  await refreshProfileKind(host, agentProfileKind(before))
  toast.success(t('Saved {name}.', { name: displayName }))
}

/**
 * Offers a sign-in for a profile that keeps its own login. It runs a command on this machine, so
 * it renders nothing for a remote host, and nothing once one environment reports that it is signed
 * in.
 */
function OwnSignIn({ statuses }: Pick<EditorProps, 'statuses'>) {
  const host = useAgentHostAdapter()
  const [signingIn, run] = usePendingAction()
  if (host.isRemote || statuses.some(({ authState }) => authState === 'authenticated')) return null

  async function signIn(status: AgentStatus, command: string) {
    const { kind, label } = status
    // Pass the profile's variables. Without them, the agent would sign in to the main account.
    await runLogin({ label, command, env: agentLoginEnv(status), project: host.machineProject })
    // Asks for the new status after the login command. This row hides itself by that status, so
    // without the refresh it would stay after a successful sign-in.
    await refreshProfileKind(host, kind)
  }

  // Gives one row for each environment that has a login command. The key includes the distro,
  // because the same kind can appear once for every environment.
  return statuses.map((status) => {
    const { kind, label, loginCommand, envDistro } = status
    if (!loginCommand) return null
    return (
      <div key={`${kind}:${envDistro}`} className="flex items-center gap-2">
        <Button
          variant="secondary"
          aria-label={t('Sign in to {label}', { label })}
          isPending={signingIn === kind}
          onPress={() => run(kind, () => signIn(status, loginCommand))}
        >
          {t('Sign in')}
        </Button>
        <Hint>{t("{label} isn't signed in.", { label })}</Hint>
      </div>
    )
  })
}

/**
 * Edits the cloud part of the form and holds no state itself. Every change goes to the parent as a
 * complete new object, so these fields are saved and compared together with the rest of the
 * profile.
 */
function DevinCloudDefaultsSection({
  form,
  onChange,
}: {
  form: DevinCloudForm
  onChange: (form: DevinCloudForm) => void
}) {
  const change = (next: Partial<DevinCloudForm>) => onChange({ ...form, ...next })
  // Used below as a shorthand property, so the variable's name is also the id of the option that
  // leaves the organisation's setting alone. Renaming it would change that id.
  const keep = t("The organisation's default")
  // The `Record` type makes the compiler demand a text for every fault, so a new fault can't end
  // up without a message. Several can be shown at once.
  const faults: Record<DevinCloudFault, string> = {
    'repository-entry': t('Enter each repository as owner/name, with up to 512 characters.'),
    'repository-duplicate': t('A repository is listed twice.'),
    'repository-overflow': t('Enter up to 100 repositories.'),
    'persona-empty': t('Enter the persona.'),
    'persona-overflow': t('A persona can have up to 512 characters.'),
  }
  // Switching a mode hides its text field but doesn't clear the text, so switching back brings it
  // up again. The platform has no such mode: `keep` is stored as undefined.
  return (
    <PanelSection
      title={t('Cloud defaults')}
      description={t("For new cloud sessions. Running sessions don't change.")}
    >
      <Choice
        label={t('Repositories')}
        options={{ keep, none: t('None'), list: t('These repositories') }}
        value={form.repositoryMode}
        onChange={(repositoryMode) => change({ repositoryMode })}
      />
      {form.repositoryMode === 'list' && (
        <TextField
          label={t('Repositories, separated by commas')}
          className={MONO_FIELD_CLASS}
          placeholder="owner/name, owner/other"
          value={form.repositoriesText}
          onChange={(repositoriesText) => change({ repositoriesText })}
        />
      )}
      <Choice
        label={t('Persona')}
        options={{ keep, agent: t("The agent's default"), custom: t('Custom') }}
        value={form.personaMode}
        onChange={(personaMode) => change({ personaMode })}
      />
      {form.personaMode === 'custom' && (
        <TextField
          label={t("The persona's short name in your organisation")}
          className={MONO_FIELD_CLASS}
          value={form.personaSlug}
          onChange={(personaSlug) => change({ personaSlug })}
        />
      )}
      <Choice
        label={t('Platform')}
        options={{ keep, linux: 'Linux', macos: 'macOS', windows: 'Windows' }}
        value={form.platform ?? 'keep'}
        onChange={(platform) => change({ platform: platform === 'keep' ? undefined : platform })}
      />
      {form.platform && <Hint>{t('Your organisation must offer this platform.')}</Hint>}
      {validateDevinCloudForm(form).map((fault) => (
        <FormError key={fault} text={faults[fault]} />
      ))}
    </PanelSection>
  )
}

/**
 * `NoInfer` makes `options` the sole source of `Id`. A value that isn't among the options is then
 * a type error instead of quietly widening the type.
 */
type ChoiceProps<Id extends string> = {
  label: string
  options: Record<Id, string>
  value: NoInfer<Id>
  onChange: (id: NoInfer<Id>) => void
}

/**
 * The cast holds because the ids offered to `Select` are the keys of `options`. The label and the
 * value pass through in `select`.
 */
function Choice<Id extends string>({ options, onChange, ...select }: ChoiceProps<Id>) {
  const listed = Object.entries<string>(options).map(([id, label]) => ({ id, label }))
  return <Select fullWidth options={listed} onChange={(id) => onChange(id as Id)} {...select} />
}
