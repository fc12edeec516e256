/*
 * Shows the modal form that creates an agent profile from a name, an agent and, where the agent
 * supports it, a connection to a local model. The typed values live in component state and are
 * mirrored to `typedProfile` under `formPlace`, from which the next mount restores them. Each
 * render derives the effective connection, endpoint, context length and errors from that state,
 * and `submit` works with these derived values. After a successful creation, the caller first gets
 * the kind of the new profile; then the kept text is dropped and the form closes.
 */
import { useId, useRef, useState } from 'react'
import type { AgentProfile } from '../../../contracts/records/agents/agentProfile.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { rich } from '../../../frame/text/rich.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import type { AgentHostAdapter } from '../host/createAgentHostAdapter.ts'
import { localModelSuggestions, parseLocalContextLength } from '../ollama/ollamaRules.ts'
import { Hint, MONO_FIELD_CLASS, PanelForm } from '../shared/panelParts.tsx'
import { usePendingAction } from '../shared/usePendingAction.ts'
import { AddLocalModelDialog } from './AddLocalModelDialog.tsx'
import {
  type TypedLength,
  ContextLengthField,
  contextLengthHint,
  whyNoContextLength,
} from './ContextLengthField.tsx'
import { createAgentProfileFromDraft } from './createAgentProfileFromDraft.ts'
import { FieldLink, ModelNameCombobox } from './ModelNameCombobox.tsx'
import { isProfileNameTaken, newProfileId } from './profileNames.ts'
import type { ProfileHarness } from './profileSupport.ts'
import { RadioCard } from './RadioCard.tsx'
import { typedProfile } from './typedProfile.ts'

type Props = {
  /**
   * The key under which unfinished input is kept. Forms that share a key would restore each
   * other's text.
   */
  formPlace: string
  harnesses: readonly ProfileHarness[]
  /**
   * Applies only if there is no kept text, because the driver in the kept text wins.
   */
  initialDriver: string
  settingsHost: AgentHostAdapter
  agentInstances: Readonly<Record<string, AgentProfile>>
  /** The statuses of all agents on the machine. The form suggests the models that they report. */
  statuses: readonly AgentStatus[]
  /**
   * Falls back to the adapter's `machineLabel` if undefined.
   */
  hostLabel?: string
  workspaceIsClientDevice: boolean
  /**
   * Runs on cancelling and also after a successful creation.
   */
  onDismiss: () => void
  onCreated: (profileKind: string) => void
}

/**
 * 'default' sends no route, 'ollama' uses the endpoint from the agent's support data, and 'server'
 * uses the typed one.
 */
type Connection = 'default' | 'ollama' | 'server'

export function AddProfileForm(props: Props) {
  const { formPlace, harnesses, settingsHost, agentInstances } = props
  const { hostLabel = settingsHost.machineLabel } = props
  // Read once, on mount. The state below starts from it, and later changes to the kept text don't
  // reset the fields.
  const [typed] = useState(() => typedProfile.read(formPlace))
  const formId = useId()
  const [driver, setDriver] = useState(typed?.driver ?? props.initialDriver)
  const [name, setName] = useState(typed?.name ?? '')
  const [field, setField] = useState(typed?.field ?? '')
  // What the user picked, even if the current agent can't use it. Use `connection` below for what
  // applies.
  const [chosenConnection, setConnection] = useState<Connection>(typed?.connection ?? 'default')
  const [typedEndpoint, setEndpoint] = useState(typed?.endpoint ?? '')
  const [model, setModel] = useState(typed?.model ?? '')
  const [typedLength, setTypedLength] = useState<TypedLength>(
    typed?.length ?? { text: '', isBadInput: false },
  )
  // Errors stay hidden until the first attempt to submit. After that they follow the text as it is
  // typed.
  const [isSubmitted, setSubmitted] = useState(false)
  const [isFindingModel, setFindingModel] = useState(false)
  const [pending, run] = usePendingAction()
  // Refers to the element around the name field, so `submit` has to look up the `input` inside it.
  const nameField = useRef<HTMLDivElement>(null)
  const harness = harnesses.find((each) => each.driver === driver)
  // A change of agent or connection alone doesn't count as an edit, so it isn't kept.
  const isEdited = [name, field, typedEndpoint, model, typedLength.text].some(Boolean)
  // This is a hook, so it must stay above the early return below. A secret field is kept as '', so
  // the user has to type it again after a remount.
  typedProfile.useKept(
    formPlace,
    isEdited
      ? {
          driver,
          name,
          field: harness?.support.field?.secret ? '' : field,
          connection: chosenConnection,
          // Don't keep an address with "@", which may contain a password. The form rejects it on saving, too.
          endpoint: typedEndpoint.includes('@') ? '' : typedEndpoint,
          model,
          length: typedLength,
        }
      : undefined,
  )
  // The driver can come from kept text and be absent from `harnesses`. Nothing is rendered then.
  if (!harness) return null

  const { support } = harness
  const local = support.addProfile?.local
  // An agent without local model support forces 'default', while `chosenConnection` keeps the
  // choice in case the user switches back.
  const connection = local ? chosenConnection : 'default'
  // With Ollama, an address typed for another server is ignored but stays in the state.
  const endpoint = connection === 'ollama' && local ? local.ollamaEndpoint : typedEndpoint.trim()
  // Undefined for the other connections, so a length typed for Ollama doesn't reach the route of
  // another server.
  const length =
    connection === 'ollama' ? parseLocalContextLength(typedLength.text, typedLength.isBadInput) : undefined
  // Needs both a valid length and a model name, because the check is about setting a length for
  // that model. A reason found here blocks saving as an error of the model field.
  const obstacle =
    length?.kind === 'valid' && model.trim()
      ? whyNoContextLength(settingsHost, model.trim(), true)
      : undefined
  const errors = {
    name: nameError(name, isProfileNameTaken(name, driver, agentInstances)),
    endpoint:
      connection === 'server' && !isServerAddress(endpoint)
        ? t('Enter an address that begins with http:// or https://, without a password.')
        : undefined,
    model: connection !== 'default' && !model.trim() ? t('Enter the name of a model.') : obstacle,
  }
  // Hide the errors while the profile is being created. The profile may already be in the list, and its own
  // name would then count as taken.
  const shown = isSubmitted && !pending ? errors : undefined

  // Cancelling and success both end here. The text must be forgotten, because AgentProfileList
  // opens the form on mount if it finds kept text.
  function onDismiss() {
    typedProfile.forget(formPlace)
    props.onDismiss()
  }

  // Tests `errors` and not `shown`, which is still undefined on the first attempt. An invalid
  // length has no entry in `errors`, so it is tested separately.
  function submit() {
    setSubmitted(true)
    // Moves the focus only for a blank name, not for a taken name or for errors in other fields.
    if (!name.trim()) nameField.current?.querySelector('input')?.focus()
    if (Object.values(errors).some(Boolean) || length?.kind === 'invalid') return undefined
    // With 'default' there is no route, even if an endpoint or a model was typed before the user
    // switched back.
    const route = connection === 'default' ? undefined : { endpoint, model, contextLength: length?.tokens }
    return run('create', async () => {
      const draft = { displayName: name, field, route }
      // If this rejects, the steps below are skipped, so the form stays open and the kept text
      // isn't forgotten.
      const kind = await createAgentProfileFromDraft({ support, settingsHost, agentInstances, draft })
      toast.success(t('Added {name}.', { name: name.trim() }))
      props.onCreated(kind)
      onDismiss()
    })
  }

  // `as const` keeps the ids as literal types, so that `RadioCards` infers them as such and
  // `setConnection` accepts them.
  const connections = [
    ['default', t("The agent's default")],
    ['ollama', 'Ollama'],
    ['server', t('Other server')],
  ] as const

  return (
    <Modal
      isOpen
      onOpenChange={onDismiss}
      isLocked={pending !== undefined}
      size="lg"
      title={t('Add a profile on {machine}', { machine: hostLabel })}
      footer={
        <>
          <Button variant="ghost" isDisabled={pending !== undefined} onPress={onDismiss}>
            {t('Cancel')}
          </Button>
          <Button
            type="submit"
            form={formId}
            isPending={pending !== undefined}
            isDisabled={!settingsHost.isOnline}
          >
            {t('Create profile')}
          </Button>
        </>
      }
    >
      <PanelForm id={formId} className="space-y-4" isEdited={isEdited} onSubmit={submit}>
        {harnesses.length > 1 && (
          <RadioCards
            legend={t('Agent')}
            options={harnesses.map((each) => [each.driver, t(each.label)])}
            value={driver}
            onChange={setDriver}
          />
        )}
        <div ref={nameField} className="space-y-1">
          {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog has just opened */}
          <TextField
            autoFocus
            label={t('Name')}
            value={name}
            onChange={setName}
            maxLength={80}
            isInvalid={Boolean(shown?.name)}
          />
          <FormError text={shown?.name} />
        </div>
        {local && (
          <RadioCards
            legend={t('Connection')}
            options={connections}
            value={connection}
            onChange={setConnection}
          />
        )}
        {connection === 'default' && support.field && (
          <TextField
            label={t(support.field.ariaLabel)}
            className={MONO_FIELD_CLASS}
            placeholder={support.field.placeholderFor?.(newProfileId(name, agentInstances))}
            value={field}
            onChange={setField}
          />
        )}
        {connection === 'server' && (
          <div className="space-y-1">
            <TextField
              label={t('Endpoint')}
              className={MONO_FIELD_CLASS}
              placeholder="http://127.0.0.1:1234/v1"
              value={typedEndpoint}
              onChange={setEndpoint}
            />
            <FormError text={shown?.endpoint} />
          </div>
        )}
        {connection !== 'default' && local && (
          <div className="space-y-1">
            <ModelNameCombobox
              label={t('Model')}
              action={<FieldLink onPress={() => setFindingModel(true)}>{t('Add a local model')}</FieldLink>}
              placeholder="qwen3-coder:30b"
              options={
                connection === 'ollama' ? localModelSuggestions(props.statuses).map((tag) => ({ tag })) : []
              }
              value={model}
              onChange={setModel}
            />
            <FormError text={shown?.model} />
            <Hint>{rich(local.modelHint, { code: <code /> })}</Hint>
          </div>
        )}
        {connection === 'ollama' && (
          <ContextLengthField
            typed={typedLength}
            onChange={setTypedLength}
            isDisabled={pending !== undefined}
            hint={contextLengthHint()}
          />
        )}
      </PanelForm>
      {isFindingModel && (
        <AddLocalModelDialog
          settingsHost={settingsHost}
          ollamaDownload={connection === 'ollama'}
          serverLabel={
            connection === 'ollama' ? t('Ollama on {machine}', { machine: hostLabel }) : endpoint || hostLabel
          }
          sameAsWorkspaceHost={
            props.workspaceIsClientDevice && /^$|\/\/(localhost|127\.0\.0\.1)\b/.test(endpoint)
          }
          onUseModel={setModel}
          onClose={() => setFindingModel(false)}
        />
      )}
    </Modal>
  )
}

/**
 * Options are pairs of id and title in display order. The titles must be translated already.
 */
type CardsProps<Id> = {
  legend: string
  options: readonly (readonly [Id, string])[]
  value: Id
  onChange: (id: Id) => void
}

function RadioCards<Id extends string>({ legend, options, value, onChange }: CardsProps<Id>) {
  // Gives each group its own name, so that a choice among the agents doesn't clear the one among
  // the connections.
  const name = useId()
  return (
    <fieldset>
      <legend className="label mb-1">{legend}</legend>
      <div className="grid gap-2 sm:grid-cols-3">
        {options.map(([id, title]) => (
          <RadioCard
            key={id}
            name={name}
            value={id}
            title={title}
            checked={id === value}
            onChange={() => onChange(id)}
          />
        ))}
      </div>
    </fieldset>
  )
}

/**
 * The blank test comes first, so '  ' gives 'Enter a name.' whatever `isTaken` says.
 */
function nameError(name: string, isTaken: boolean): string | undefined {
  if (!name.trim()) return t('Enter a name.')
  return isTaken ? t('Another profile has this name.') : undefined
}

/** Rejects addresses that contain a password, because it would be stored and shown in plain text. */
const isServerAddress = (address: string) => /^https?:\/\/[^\s/@]+(\/\S*)?$/.test(address)
