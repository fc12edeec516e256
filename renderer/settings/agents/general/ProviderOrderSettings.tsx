/*
 * Renders the agents as a sortable list, together with the controls for updating them. The order
 * is either common to all machines or kept for each one, and `order` and `write` both follow that
 * mode. A finished drag is merged into the stored order and written to the settings store, whose
 * change renders the list again. `useMachineAgentUpdates` supplies the version text, the available
 * update and the pending phase of each row.
 */
import { isSortable, useSortable } from '@dnd-kit/react/sortable'
import { ArrowUpCircle, Clock, GripVertical, RotateCcw } from 'lucide-react'
import type { ReactNode } from 'react'
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import { getProviderOrder } from '../../../agents/providerManifest.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { unique } from '../../../contracts/settings/collections.ts'
import { providerOrderForMachine } from '../../../contracts/settings/machineSettings.ts'
import { reorderVisibleSubset } from '../../../contracts/settings/reorderVisibleSubset.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { t } from '../../../frame/text/t.ts'
import { HEADER_ICON_BUTTON_CLASS } from '../../../shell/chrome/chromeClasses.ts'
import { DragProvider } from '../../../shell/drag/DragProvider.tsx'
import { selectableSettingsMachines } from '../../overlay/machineChoice.ts'
import { rowProps } from '../../search/defineRows.ts'
import { AGENTS_GENERAL_ROWS } from '../../search/rows/agentsGeneral.ts'
import { anchorProps, SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { PendingNote } from '../actions/AgentActionButtonGroup.tsx'
import type { MachineHost } from '../host/useMachineHost.ts'
import { useSettingsMachines } from '../machines/useSettingsMachines.ts'
import type { PendingAgentUpdate } from './createAgentUpdateQueue.ts'
import { useMachineAgentUpdates } from './useMachineAgentUpdates.ts'

/**
 * Serves as the type, the accepted type and the group of the rows, and as the prefix of their ids,
 * so a row accepts only drags of this type.
 */
const GROUP = 'provider-order'

type Props = {
  host: MachineHost
  agents: readonly AgentStatus[]
  onOpenAgentSettings: (kind: string) => void
}

/** Lets the user reorder the agents. This window's own host stores the order for every machine. */
export function ProviderOrderSettings({ host, agents, onOpenAgentSettings }: Props) {
  const { id: machineId, label: machine } = host.machine
  // The getter itself, not a snapshot: the handlers call it to reach the store's actions, without
  // subscribing this component to the whole store.
  const settings = useSharedSettingsStore.getState
  const order = useSharedSettingsStore((state) => providerOrderForMachine(state, machineId))
  const isSynced = useSharedSettingsStore((state) => state.machineScopeModes.providerOrder === 'synced')
  // An empty stored list counts as no order. Without the common order, this decides whether the
  // reset button appears.
  const hasOwnOrder = useSharedSettingsStore((state) =>
    Boolean(state.machineSettings[machineId]?.providerOrder?.length),
  )
  // With a single machine to choose, the switch for a common order is hidden and the description
  // doesn't name the machine.
  const hasOtherMachines = selectableSettingsMachines(useSettingsMachines(), machineId).length > 1
  // Agents that aren't in the order share the rank after its end, and `getProviderOrder` settles
  // such ties. With the order `codex`, `claude`, the ranks are 0 for `codex`, 1 for `claude` and 2
  // for both `pi` and `grok`.
  const rank = ({ kind }: AgentStatus) => (order.includes(kind) ? order.indexOf(kind) : order.length)
  const shown = agents.toSorted(
    (a, b) => rank(a) - rank(b) || getProviderOrder(a.kind) - getProviderOrder(b.kind),
  )
  // Must stay above the early return, because React needs the same hooks to run on each render.
  const { entryFor, outdatedCount, progress, updateKind, updateAll } = useMachineAgentUpdates(shown, host)
  if (shown.length === 0) return null

  // Writes to the common order or to this machine's own one, depending on the mode. The reset
  // button passes an empty list.
  const write = (kinds: string[]) =>
    isSynced ? settings().setProviderOrder(kinds) : settings().setMachineProviderOrder(machineId, kinds)
  const { anchorId, title, description } = rowProps(AGENTS_GENERAL_ROWS.modelOrder)
  return (
    <div {...anchorProps(anchorId)} className="space-y-3">
      <SettingsRow
        title={title}
        description={
          isSynced || !hasOtherMachines
            ? description
            : t('Drag agents to change their order in menus on {machine}.', { machine })
        }
      >
        <div className="flex items-center gap-2">
          {(isSynced ? order.length > 0 : hasOwnOrder) && (
            <IconButton label={t('Reset the order')} onPress={() => write([])}>
              <RotateCcw />
            </IconButton>
          )}
          {progress && <PendingNote text={t('Updated {completed} of {total}', progress)} />}
          {!progress && outdatedCount > 0 && (
            <Button size="sm" variant="secondary" isDisabled={!host.isOnline} onPress={updateAll}>
              <ArrowUpCircle aria-hidden />
              {t('Update all ({outdatedCount})', { outdatedCount })}
            </Button>
          )}
        </div>
      </SettingsRow>
      {hasOtherMachines && (
        <SettingsRow
          {...rowProps(AGENTS_GENERAL_ROWS.providerOrderLock)}
          description={
            isSynced ? t('All machines use the same order.') : t('Each machine has its own order.')
          }
        >
          <SwitchLabel
            aria-label={t(AGENTS_GENERAL_ROWS.providerOrderLock.title)}
            isSelected={isSynced}
            onChange={(isOn) =>
              isOn
                ? settings().syncProviderOrderFromMachine(machineId)
                : settings().setMachineScopeMode('providerOrder', 'per-machine')
            }
          />
        </SettingsRow>
      )}
      <DragProvider
        onDragEnd={({ canceled, operation: { source } }) => {
          // Stops a cancelled drag, or one that ends where it began, from writing. Otherwise, a
          // machine without its own order would get one although nothing moved. The `isSortable`
          // check also gives access to the two indexes.
          if (canceled || !isSortable(source) || source.index === source.initialIndex) return
          // The drag's indexes count positions in `shown`, so the kinds must be listed in that
          // same order. Say `pi`, `codex`, `claude` are stored and `codex`, `claude`, `grok` are
          // shown. `unique` adds `grok` at the end, and dragging it from index 2 to 0 gives `pi`,
          // `grok`, `codex`, `claude`.
          const kinds = shown.map(({ kind }) => kind)
          // The stored order also contains agents that exist only on other machines. Those keep their
          // positions.
          write(reorderVisibleSubset(unique([...order, ...kinds]), kinds, source.initialIndex, source.index))
        }}
      >
        <ul aria-label={title}>
          {shown.map((agent, index) => {
            // A row shows the pending note or the update button, never both, and neither if there
            // is no `request`. While `progress` is set, the button is disabled, so a single update
            // can't be started from a row.
            const { versionText, request, pending } = entryFor(agent)
            // Can be absent even if there is an update, in which case the label names no version.
            const version = request?.targetVersion
            const text = version ? t('Update to v{version}', { version }) : t('Update')
            return (
              <ProviderOrderRow
                key={agent.kind}
                agent={agent}
                index={index}
                versionText={versionText}
                onOpen={() => onOpenAgentSettings(agent.kind)}
              >
                {pending && <UpdatePhaseNote {...pending} />}
                {!pending && request && (
                  <Button
                    size="sm"
                    variant="ghost"
                    aria-label={`${agent.label}: ${text}`}
                    isDisabled={!host.isOnline || progress !== undefined}
                    onPress={() => updateKind(request)}
                  >
                    <ArrowUpCircle aria-hidden />
                    {text}
                  </Button>
                )}
              </ProviderOrderRow>
            )
          })}
        </ul>
      </DragProvider>
    </div>
  )
}

type RowProps = {
  agent: AgentStatus
  index: number
  versionText: string
  onOpen: () => void
  children: ReactNode
}

/**
 * The whole `li` is the sortable element, but only the grip is its handle. The agent's name
 * therefore stays an ordinary button that opens the settings.
 */
function ProviderOrderRow({ agent: { kind, label, icon }, index, versionText, onOpen, children }: RowProps) {
  // `index` must be the row's position in `shown`, because the drag handler uses the resulting
  // indexes to move the kind.
  const { ref, handleRef } = useSortable({
    id: `${GROUP}:${kind}`,
    index,
    type: GROUP,
    accept: GROUP,
    group: GROUP,
    data: { kind },
  })
  return (
    <li
      ref={ref}
      className="flex min-h-toolbar flex-wrap items-center justify-end gap-x-2 rounded-md text-sm"
    >
      <button
        ref={handleRef}
        type="button"
        aria-label={t('Move {name}', { name: label })}
        aria-keyshortcuts="Space"
        className={`${HEADER_ICON_BUTTON_CLASS} cursor-grab touch-none`}
      >
        <GripVertical />
      </button>
      <AgentProviderIcon kind={kind} icon={icon} fallbackLabel={label} />
      <button
        type="button"
        className="min-h-row max-w-1/2 shrink-0 truncate rounded-sm ring-focus outline-none hover:underline focus-visible:ring-2"
        onClick={onOpen}
      >
        {label}
      </button>
      <span title={versionText} className="min-w-0 flex-1 truncate text-xs text-muted tabular-nums">
        {versionText}
      </span>
      {children}
    </li>
  )
}

/**
 * Treats each phase other than `probing` and `updating` as queued, so a new phase needs its own
 * branch before the last return.
 */
function UpdatePhaseNote({ phase, targetVersion: version }: PendingAgentUpdate) {
  if (phase === 'probing') return <PendingNote text={t('Checking the version…')} />
  if (phase === 'updating')
    return <PendingNote text={version ? t('Updating to v{version}…', { version }) : t('Updating…')} />
  return (
    <span className="flex items-center gap-1.5 text-xs text-muted">
      <Clock aria-hidden className="size-3.5" />
      {version ? t('Queued: v{version}', { version }) : t('Queued')}
    </span>
  )
}
