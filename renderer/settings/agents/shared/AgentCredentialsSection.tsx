import { Dropdown } from '@heroui/react/dropdown'
import { Plus } from 'lucide-react'
import { agentLoginEnv } from '../../../agents/agentSignIn.ts'
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import { agentStatusEnvironment } from '../../../contracts/records/agents/agentEnvironment.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { DropdownRoot } from '../../../frame/controls/menu/DropdownRoot.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { useAgentHostAdapter } from '../host/agentHostContext.tsx'
import type { AgentPanelProps } from '../panels/agentPanelProps.ts'
import { CollapsibleSection, Hint } from './panelParts.tsx'
import { runLogin } from './runLogin.ts'
import { usePendingAction } from './usePendingAction.ts'

/**
 * A provider to sign in to. `id` is passed to the sign-in command; `statusId` is the provider's id in the
 * agent's status.
 */
export type SignInOption = { id: string; statusId: string; label: string }

type Props = Pick<AgentPanelProps, 'agentKind' | 'statuses' | 'wslDistros'> & {
  fallbackLabel: string
  description: string
  /** If omitted, the agent asks for the provider in its terminal. */
  signInOptions?: readonly SignInOption[]
}

const ADDING = '__add__'

/** Shows the model providers that an agent is signed in to, according to its latest status. */
export function AgentCredentialsSection({
  agentKind,
  statuses,
  wslDistros,
  fallbackLabel,
  description,
  signInOptions,
}: Props) {
  const host = useAgentHostAdapter()
  const [pendingKey, run] = usePendingAction()
  const status = statuses.find(({ envKind }) => envKind !== 'wsl') ?? statuses[0]
  const providers = status?.providerMetadata?.connectedProviders
  const options = signInOptions?.filter(({ statusId }) => !providers?.some(({ id }) => id === statusId))
  const isLocked = !host.isOnline || pendingKey !== undefined
  const rediscover = () => host.rediscoverAgents(wslDistros, { agentKinds: [agentKind] })

  function add(option?: SignInOption) {
    const command = [status?.loginCommand, option?.id].filter(Boolean).join(' ')
    const project = host.machineProject
    if (!project) return void toast.warning(t('Add a project on that machine first.'))
    void run(
      ADDING,
      async () =>
        (await runLogin({
          label: status?.label ?? fallbackLabel,
          command,
          env: status && agentLoginEnv(status),
          project,
        })) && rediscover(),
    )
  }

  async function signOut(label: string, credentialId: string) {
    const question = {
      title: t('Sign out of {label}?', { label }),
      body: t('The stored credential will be deleted.'),
      confirmLabel: t('Sign out'),
    }
    if (!status || !(await askToConfirm(question))) return
    await run(credentialId, async () => {
      await host.callProcedure('manageAgentCredentials', {
        agentKind,
        env: agentStatusEnvironment(status),
        action: 'remove',
        credentialId,
      })
      await rediscover()
    })
  }

  const addButton = (
    <Button
      variant="secondary"
      className="shrink-0"
      isDisabled={isLocked || !status?.loginCommand || options?.length === 0}
      isPending={pendingKey === ADDING}
      onPress={() => !options && add()}
    >
      <Plus aria-hidden />
      {t('Add provider')}
    </Button>
  )

  return (
    <CollapsibleSection
      title={
        <>
          {t('Providers')}
          {providers && <span className="font-normal text-muted tabular-nums">{providers.length}</span>}
        </>
      }
      description={description}
      actions={
        options ? (
          <DropdownRoot>
            {addButton}
            <Dropdown.Popover placement="bottom end">
              <Dropdown.Menu>
                {options.map((option) => (
                  <Dropdown.Item key={option.id} id={option.id} onAction={() => add(option)}>
                    {option.label}
                  </Dropdown.Item>
                ))}
              </Dropdown.Menu>
            </Dropdown.Popover>
          </DropdownRoot>
        ) : (
          addButton
        )
      }
    >
      {!providers && (
        <Hint>
          {t(
            "This host can't list the agent's providers. View them or sign out in the agent's own terminal.",
          )}
        </Hint>
      )}
      {providers?.length === 0 && <Hint>{t('No providers are connected.')}</Hint>}
      {providers?.map(({ id, label, detail }, index) => (
        <div key={id ?? `${label}:${index}`} className="flex items-center gap-2 text-sm">
          <AgentProviderIcon kind={agentKind} tone="active" className="size-4 shrink-0" />
          <span className="truncate">{label}</span>
          <span className="flex-1 truncate text-xs text-muted">{detail}</span>
          <Button
            variant="ghost"
            aria-label={t('Sign out of {label}', { label })}
            isDisabled={isLocked || !id}
            isPending={id !== undefined && pendingKey === id}
            onPress={() => id && void signOut(label, id)}
          >
            {t('Sign out')}
          </Button>
        </div>
      ))}
    </CollapsibleSection>
  )
}
