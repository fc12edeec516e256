/*
 * Builds the list of actions for one environment from its state and the rights in `controller`.
 * Some actions do their work here through `during`, which shares one busy flag and shows failures
 * as toasts. The others only pass a word to `ask`, and the caller opens whatever belongs to it.
 * The fingerprint is kept between two presses of the trust action and is also returned for
 * display.
 */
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
import type { ManagedEnvironment } from '../../contracts/records/hosts/managedEnvironment.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import type { EnvironmentController } from './useManagedEnvironments.ts'

/** What a row asks its section to open. */
export type EnvironmentAsk = 'edit' | 'delete' | 'upgrade' | 'adopt'

export type EnvironmentAction = {
  id: string
  label: string
  /** On the desktop's bar, where the row says the rest. */
  shortLabel: string
  icon: ReactNode
  isDisabled: boolean
  isDanger?: boolean
  run: () => void
}

/** What can be done with one environment, in the order of phones. */
export function useEnvironmentActions(
  environment: ManagedEnvironment,
  controller: EnvironmentController,
  ask: (what: EnvironmentAsk) => void,
) {
  const { environmentId: id, state, desired } = environment
  const { canUse, canManage } = controller
  // One flag for all actions: while one runs, every action of this environment is disabled.
  const [isBusy, setBusy] = useState(false)
  // Set after a check and until it has been accepted. Its presence turns the action's label from
  // checking to accepting.
  const [fingerprint, setFingerprint] = useState<string>()
  const isConnected = state === 'connected'

  // Returns a handler and doesn't start the work itself. The flag is cleared after a failure too,
  // so the user can try again.
  const during = (work: () => Promise<unknown>) => () => {
    setBusy(true)
    work()
      .catch((error: unknown) => toast.danger(translateErrorMessage(error)))
      .finally(() => setBusy(false))
  }
  async function pair(): Promise<void> {
    const { label } = await controller.pairDevice(id)
    toast.success(t('Paired with {name}', { name: label }))
    // The host has connected it for that.
    await controller.refresh()
  }
  // The first press only fetches the fingerprint, and the second accepts exactly that stored
  // value, so the user can compare it in between. If accepting fails, the value stays and the next
  // press tries to accept it again.
  async function trust(): Promise<void> {
    if (fingerprint === undefined) return setFingerprint((await controller.probeTrust(id)).fingerprint)
    await controller.acceptTrust(id, fingerprint)
    setFingerprint(undefined)
    toast.success(t('Fingerprint accepted'))
  }

  // This follows the desired setting, while connecting and disconnecting follow the actual state.
  // An enabled environment can therefore offer both "Disable" and "Connect".
  const isEnabled = desired === 'enabled'
  const toggle = t(isEnabled ? 'Disable' : 'Enable')
  const connection = t(isConnected ? 'Disconnect' : 'Connect')
  const trustLabel = t(fingerprint === undefined ? 'Check fingerprint' : 'Accept fingerprint')
  // Actions that the user has no right to become `false` and are filtered out below. Editing is
  // the exception: it stays in the list and is disabled.
  const actions: (false | Omit<EnvironmentAction, 'isDisabled'>)[] = [
    canManage && {
      id: 'toggle',
      label: toggle,
      shortLabel: toggle,
      icon: isEnabled ? <PowerOff /> : <Power />,
      run: during(() => controller.setDesired(id, isEnabled ? 'disabled' : 'enabled')),
    },
    { id: 'edit', label: t('Edit'), shortLabel: t('Edit'), icon: <Pencil />, run: () => ask('edit') },
    canUse && {
      id: 'connection',
      label: connection,
      shortLabel: connection,
      icon: isConnected ? <Unplug /> : <Plug />,
      run: during(() => (isConnected ? controller.disconnect(id) : controller.connect(id))),
    },
    canUse &&
      !isConnected && {
        id: 'pair',
        label: t('Pair this device'),
        shortLabel: t('Pair this device'),
        icon: <Link2 />,
        run: during(pair),
      },
    canManage && {
      id: 'trust',
      label: trustLabel,
      shortLabel: trustLabel,
      icon: <ShieldCheck />,
      run: during(trust),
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
      // Nothing is deleted here; the caller is only asked to open what belongs to this action.
      run: () => ask('delete'),
    },
  ]
  // For example, with `canUse` but not `canManage`, a disconnected environment keeps three of the
  // eight entries: a disabled "Edit", "Connect" and "Pair this device".
  return {
    fingerprint,
    isBusy,
    actions: actions
      .filter((action) => action !== false)
      .map((action): EnvironmentAction => ({
        ...action,
        isDisabled: isBusy || (action.id === 'edit' && !canManage),
      })),
  }
}
