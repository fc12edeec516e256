import {
  ArrowUpCircle,
  Import,
  Link2,
  Pencil,
  Plug,
  Power,
  PowerOff,
  ShieldCheck,
  Trash2,
  Unplug,
} from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { ManagedEnvironment } from '../../../contracts/records/hosts/managedEnvironment.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { type EnvironmentController, environmentStateLabel } from './useManagedEnvironments.ts'

const PAIR_OFFER_MS = 20_000

/** The dialogs that the row of a machine can open. */
export type EnvironmentAsk = 'edit' | 'delete' | 'upgrade' | 'adopt'

export type EnvironmentAction = {
  id: string
  label: string
  /** A shorter label for the buttons on the desktop, which are in the row of the machine that they affect. */
  shortLabel: string
  icon: ReactNode
  isDisabled: boolean
  isPending: boolean
  isDanger?: boolean
  run: () => void
}

type Options = {
  ask: (what: EnvironmentAsk) => void
  /** Called with the reason if connecting fails. Only needed if the row doesn't show the reason itself. */
  onRefused?: (reason: { message: string }) => void
}

/** Returns the actions for an environment, in the order used on phones. */
export function useEnvironmentActions(
  environment: ManagedEnvironment,
  controller: EnvironmentController,
  { ask, onRefused }: Options,
) {
  const { environmentId: id, state, desired } = environment
  const { canUse, canManage } = controller
  const [running, setRunning] = useState<string>()
  const [fingerprint, setFingerprint] = useState<string>()
  /**
   * The id of the toast that offers to pair this device. Stored to close the toast when the user pairs in the
   * row instead.
   */
  const [offer, setOffer] = useState<string>()
  const isConnected = state === 'connected'
  const isPaired = useRemoteServersStore(() => controller.isPaired(id))
  const isEnabled = desired === 'enabled'

  const during = (action: string, work: () => Promise<unknown>) => () => {
    setRunning(action)
    work()
      .catch(showFailure)
      .finally(() => setRunning(undefined))
  }
  /**
   * Waits until the host has tried to connect to the machine. Then shows the reason for a failure, or offers
   * to pair this device.
   */
  async function connect(work: Promise<ManagedEnvironment>): Promise<void> {
    const { state: outcome, lastError } = await work
    if (outcome !== 'connected' && lastError) onRefused?.(lastError)
    if (outcome !== 'connected' || !canUse || controller.isPaired(id)) return
    // Offer to pair, because only paired devices show the projects on this machine.
    const notice = toast.success(environmentStateLabel(outcome), {
      description: environment.label,
      timeout: PAIR_OFFER_MS,
      actionProps: { children: t('Pair this device'), onPress: during('pair', pair) },
    })
    setOffer(notice)
  }
  async function pair(): Promise<void> {
    const { label } = await controller.pairDevice(id)
    if (offer) toast.close(offer)
    toast.success(t('Paired with {name}', { name: label }))
    // Pairing has also connected the host to this machine, so load the machine's new state.
    await controller.refresh()
  }
  async function trust(): Promise<void> {
    if (fingerprint === undefined) return setFingerprint((await controller.probeTrust(id)).fingerprint)
    try {
      await controller.acceptTrust(id, fingerprint)
    } catch (error) {
      // The machine's SSH key has changed since its fingerprint was shown, so the user has to check the new
      // one.
      if (error instanceof RemoteRequestError && error.code === 'ssh_host_key_changed') {
        setFingerprint(undefined)
      }
      throw error
    }
    setFingerprint(undefined)
    toast.success(t('Fingerprint accepted'))
  }

  const toggle = t(isEnabled ? 'Disable' : 'Enable')
  const connection = t(isConnected ? 'Disconnect' : 'Connect')
  const trustLabel = t(fingerprint === undefined ? 'Check fingerprint' : 'Accept fingerprint')
  const actions: (false | Omit<EnvironmentAction, 'isDisabled' | 'isPending'>)[] = [
    canManage && {
      id: 'toggle',
      label: toggle,
      shortLabel: toggle,
      icon: isEnabled ? <PowerOff /> : <Power />,
      run: during('toggle', () =>
        isEnabled ? controller.setDesired(id, 'disabled') : connect(controller.setDesired(id, 'enabled')),
      ),
    },
    { id: 'edit', label: t('Edit'), shortLabel: t('Edit'), icon: <Pencil />, run: () => ask('edit') },
    canUse && {
      id: 'connection',
      label: connection,
      shortLabel: connection,
      icon: isConnected ? <Unplug /> : <Plug />,
      run: during('connection', () =>
        isConnected ? controller.disconnect(id) : connect(controller.connect(id)),
      ),
    },
    canUse &&
      !(isConnected && isPaired) && {
        id: 'pair',
        label: t('Pair this device'),
        shortLabel: t('Pair this device'),
        icon: <Link2 />,
        run: during('pair', pair),
      },
    canManage && {
      id: 'trust',
      label: trustLabel,
      shortLabel: trustLabel,
      icon: <ShieldCheck />,
      run: during('trust', trust),
    },
    canManage && {
      id: 'adopt',
      label: t('Adopt an earlier connection'),
      shortLabel: t('Adopt'),
      icon: <Import />,
      run: () => ask('adopt'),
    },
    canManage && {
      id: 'upgrade',
      label: t('Upgrade helper'),
      shortLabel: t('Upgrade'),
      icon: <ArrowUpCircle />,
      run: () => ask('upgrade'),
    },
    canManage && {
      id: 'delete',
      label: t('Delete'),
      shortLabel: t('Delete'),
      icon: <Trash2 />,
      isDanger: true,
      run: () => ask('delete'),
    },
  ]
  const connects = running === 'connection' || running === 'pair' || (running === 'toggle' && !isEnabled)
  return {
    fingerprint,
    isConnecting: connects && !isConnected,
    actions: actions
      .filter((action) => action !== false)
      .map((action): EnvironmentAction => ({
        ...action,
        isPending: running === action.id,
        isDisabled: running !== undefined || (action.id === 'edit' && !canManage),
      })),
  }
}
