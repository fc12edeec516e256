import { Pencil, Plus, RefreshCw, Trash2 } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import type { ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import {
  type AgentEnvironment,
  agentEnvironmentKey,
} from '../../../contracts/records/agents/agentEnvironment.ts'
import {
  type ConfiguredModelProvider,
  type ModelProvider,
  MODEL_PROVIDER_PROTOCOLS,
  ModelProviderSchema,
} from '../../../contracts/records/agents/modelProvider.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { leavePage } from '../../../frame/controls/leavePage.ts'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { t } from '../../../frame/text/t.ts'
import { useAgentHostAdapter } from '../host/agentHostContext.tsx'
import { isUnsupportedByHost } from './ManageInEnvironmentRow.tsx'
import { typedModelProvider } from './typedModelProvider.ts'
import { Hint, LIST_CLASS, PanelForm } from './panelParts.tsx'

type Props = { agentKind: string; env: AgentEnvironment; onChanged: () => void }

type ProviderList = Extract<ProcedureResult<'manageModelProviders'>, { ok: true }>
type Action =
  | { action: 'list' }
  | { action: 'save'; create: boolean; revision: string; provider: ModelProvider; apiKey?: string }
  | { action: 'remove'; revision: string; providerId: string }

/**
 * Edits an agent's custom model providers, which the host stores with their keys. Each write names the
 * revision that it is based on, so that the host can refuse a stale one.
 */
export function CustomModelProvidersEditor({ agentKind, env, onChanged }: Props) {
  const host = useAgentHostAdapter()
  const [list, setList] = useState<ProviderList>()
  const [error, setError] = useState<string>()
  const [isLoading, setLoading] = useState(true)
  const formPlace = [host.connectionKey ?? '', agentKind, agentEnvironmentKey(env)].join(' ')
  const [editedId, setEditedId] = useState(() => typedModelProvider.read(formPlace)?.of)
  // Look up the edited provider in the latest list, because another device may have changed or removed it.
  const edited = editedId === NEW ? NEW : list?.providers.find((provider) => provider.id === editedId)
  function closeForm() {
    typedModelProvider.forget(formPlace)
    setEditedId(undefined)
  }
  const latest = useRef<Action>(undefined)
  const isBusy = isLoading || !host.isOnline
  const isLocked = isBusy || edited !== undefined

  /** Resolves to whether the action succeeded. */
  function run(action: Action): Promise<boolean> {
    setLoading(true)
    setError(undefined)
    return send(action)
  }

  async function send(action: Action): Promise<boolean> {
    latest.current = action
    const answer = await host
      .callProcedure('manageModelProviders', { agentKind, env, ...action })
      .catch((failure: unknown) => ({
        ok: false as const,
        reason: isUnsupportedByHost(failure) ? 'not-offered' : 'failed',
      }))
    if (latest.current !== action) return false
    setLoading(false)
    setError(answer.ok ? undefined : describeRefusal(action, answer.reason))
    if (!answer.ok) return false
    setList(answer)
    if (action.action !== 'list') {
      closeForm()
      onChanged()
    }
    return true
  }

  const load = useEffectEvent(() => void send({ action: 'list' }))
  useEffect(() => {
    if (host.isOnline) load()
    return () => void (latest.current = undefined)
  }, [host.isOnline])

  function refresh() {
    // Refreshing closes the form of an existing provider. The form for a new one stays open, because after a
    // conflict the user refreshes the list and then adds the provider.
    if (edited !== NEW) closeForm()
    void run({ action: 'list' })
  }

  async function remove({ id, name }: ModelProvider, revision: string) {
    const question = {
      title: t('Remove {name}?', { name }),
      body: t('Its models and its stored key will be removed.'),
      confirmLabel: t('Remove'),
    }
    if (await askToConfirm(question)) await run({ action: 'remove', revision, providerId: id })
  }

  return (
    <div className="space-y-3">
      <FormError text={error} />
      <div className="flex flex-wrap justify-end gap-2">
        <IconButton
          label={t('Refresh')}
          isDisabled={isBusy}
          onPress={() => (edited === NEW ? refresh() : leavePage(refresh))}
        >
          <RefreshCw />
        </IconButton>
        <Button variant="secondary" isDisabled={isLocked || !list} onPress={() => setEditedId(NEW)}>
          <Plus aria-hidden />
          {t('Add provider')}
        </Button>
      </div>
      {isLoading && host.isOnline && !list && <Hint role="status">{t('Loading…')}</Hint>}
      {list?.providers.length === 0 && !edited && <Hint>{t('No providers yet.')}</Hint>}
      {list && list.providers.length > 0 && (
        <ul className={LIST_CLASS}>
          {list.providers.map((provider) => (
            <li key={provider.id} className="flex items-center gap-1 py-2 ps-3 pe-1.5">
              <div className="min-w-0 flex-1">
                <p className="truncate text-sm font-medium">{provider.name}</p>
                <Hint>
                  <code>{provider.id}</code> ·{' '}
                  {provider.credentialConfigured ? t('API key stored') : t('No API key')}
                </Hint>
              </div>
              <IconButton
                label={t('Edit {name}', { name: provider.name })}
                isDisabled={isLocked}
                onPress={() => setEditedId(provider.id)}
              >
                <Pencil />
              </IconButton>
              <IconButton
                label={t('Remove {name}', { name: provider.name })}
                isDisabled={isLocked || !provider.removable}
                onPress={() => void remove(provider, list.revision)}
              >
                <Trash2 className="text-danger" />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
      {list && edited && (
        <CustomModelProviderForm
          key={editedId}
          formPlace={formPlace}
          provider={edited === NEW ? undefined : edited}
          catalog={list.catalog.filter(({ id }) => !list.providers.some((provider) => provider.id === id))}
          isBusy={isBusy}
          onSave={(provider, apiKey) =>
            run({
              action: 'save',
              create: edited === NEW,
              revision: list.revision,
              provider,
              ...(apiKey && { apiKey }),
            })
          }
          onCancel={closeForm}
        />
      )}
    </div>
  )
}

function describeRefusal({ action }: Action, reason: string): string {
  if (reason === 'not-offered')
    return t("This host doesn't manage the agent's model providers. Use the agent's own configuration.")
  if (reason === 'conflict') return t('The list was changed elsewhere. Refresh it, then try again.')
  if (reason === 'credential') return t("The API key couldn't be stored.")
  return action === 'list' ? t("The providers couldn't be loaded.") : t("The change couldn't be saved.")
}

const NEW = '__new__'
const CUSTOM = '__custom__'
const PROVIDER_ID = /^[a-z][a-z0-9]*(?:-[a-z0-9]+)*$/
const PROTOCOL_LABELS: Record<ModelProvider['protocol'], string> = {
  'openai-completions': 'OpenAI Chat Completions',
  'openai-responses': 'OpenAI Responses',
  'anthropic-messages': 'Anthropic Messages',
}

type FormProps = {
  formPlace: string
  provider: ConfiguredModelProvider | undefined
  catalog: ProviderList['catalog']
  isBusy: boolean
  onSave: (provider: ModelProvider, apiKey: string) => Promise<boolean>
  onCancel: () => void
}

const textsOf = (provider?: ModelProvider) => ({
  id: '',
  name: provider?.name ?? '',
  baseURL: provider?.baseURL ?? '',
  models: provider?.modelIds.join(', ') ?? '',
  apiKey: '',
})

function CustomModelProviderForm({ formPlace, provider, catalog, isBusy, onSave, onCancel }: FormProps) {
  const [stored] = useState({
    choice: provider?.id ?? catalog[0]?.id ?? CUSTOM,
    protocol: provider?.protocol ?? 'openai-completions',
    texts: textsOf(provider),
  })
  const [typed] = useState(() => {
    const kept = typedModelProvider.read(formPlace)
    // Ignore unsaved input for another provider, such as one that another device has removed.
    return kept?.of === (provider?.id ?? NEW) ? kept : undefined
  })
  const [choice, setChoice] = useState(typed?.choice ?? stored.choice)
  const [protocol, setProtocol] = useState<string>(typed?.protocol ?? stored.protocol)
  const [texts, setTexts] = useState({ ...stored.texts, ...typed?.texts })
  const isEdited = !isSameData({ choice, protocol, texts }, stored)
  const { apiKey: _secret, ...plainTexts } = texts
  typedModelProvider.useKept(
    formPlace,
    isEdited ? { of: provider?.id ?? NEW, choice, protocol, texts: plainTexts } : undefined,
  )
  const bound = (key: keyof typeof texts) => ({
    value: texts[key],
    isDisabled: isBusy,
    onChange: (text: string) => setTexts({ ...texts, [key]: text }),
  })
  const isNewCustom = !provider && choice === CUSTOM
  const isCustom = provider?.custom ?? isNewCustom
  const known = catalog.find(({ id }) => id === choice)
  const id = isNewCustom ? texts.id : choice
  const record = ModelProviderSchema.safeParse({
    id,
    name: texts.name.trim() || known?.name || id,
    baseURL: texts.baseURL.trim(),
    protocol,
    modelIds: [...new Set(texts.models.split(',').flatMap((each) => each.trim() || []))],
  }).data
  const isValid =
    record !== undefined &&
    (!isNewCustom || PROVIDER_ID.test(id)) &&
    (!isCustom || (record.baseURL !== '' && record.modelIds.length > 0))

  function choose(next: string) {
    setChoice(next)
    setProtocol('openai-completions')
    setTexts(textsOf())
  }

  return (
    <PanelForm
      className="space-y-3 rounded-md border border-border p-3"
      isEdited={isEdited}
      onDiscard={onCancel}
      onSubmit={() => isValid && !isBusy && onSave(record, texts.apiKey.trim())}
    >
      {provider ? (
        <p className="text-sm font-medium">{provider.name}</p>
      ) : (
        <Select
          fullWidth
          label={t('Provider')}
          isDisabled={isBusy}
          options={[
            ...catalog.map((entry) => ({ id: entry.id, label: entry.name })),
            { id: CUSTOM, label: t('Custom') },
          ]}
          value={choice}
          onChange={choose}
        />
      )}
      {isNewCustom && (
        <TextField
          label={t('ID: lowercase letters, digits and hyphens')}
          isRequired
          placeholder="my-provider"
          {...bound('id')}
        />
      )}
      <TextField label={t('Name')} placeholder={known?.name} {...bound('name')} />
      <TextField
        label={t('Base URL')}
        isRequired={isCustom}
        placeholder={known?.baseURL ?? 'https://api.example.com/v1'}
        {...bound('baseURL')}
      />
      {isCustom && (
        <Select
          fullWidth
          label={t('Protocol')}
          isDisabled={isBusy}
          options={MODEL_PROVIDER_PROTOCOLS.map((each) => ({ id: each, label: PROTOCOL_LABELS[each] }))}
          value={protocol}
          onChange={setProtocol}
        />
      )}
      <TextField
        label={t('Model IDs, separated by commas')}
        isRequired={isCustom}
        placeholder={isCustom ? undefined : t('All models from the provider')}
        {...bound('models')}
      />
      <TextField label={t('API key')} type="password" autoComplete="new-password" {...bound('apiKey')} />
      <Hint>{t('The key stays on the host. Leave this empty to keep the stored key.')}</Hint>
      <div className="flex flex-wrap justify-end gap-2">
        <Button variant="ghost" isDisabled={isBusy} onPress={onCancel}>
          {t('Cancel')}
        </Button>
        <Button type="submit" isDisabled={!isValid || isBusy} isPending={isBusy}>
          {t('Save')}
        </Button>
      </div>
    </PanelForm>
  )
}
