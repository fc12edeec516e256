/*
 * Shows one SSH machine with its state and the actions for it, in a layout for the desktop or for
 * the phone. Both layouts take their actions, fingerprint and connecting flag from the same hook
 * and differ in how they present them: an expandable row with buttons, or a button that opens a
 * sheet with a menu. Actions that need a dialog are passed up through onAsk, because the parent
 * owns the dialogs.
 */
import { ArrowUpCircle, ChevronRight, Server } from 'lucide-react'
import { useState } from 'react'
import type { ManagedEnvironment } from '../../../contracts/records/hosts/managedEnvironment.ts'
import { isVersionNewer } from '../../../agents/runs/versions.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { MobileSheet } from '../../../frame/controls/sheet/MobileSheet.tsx'
import { SheetMenuList } from '../../../frame/controls/menu/SheetMenuList.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { type EnvironmentAsk, useEnvironmentActions } from './environmentActions.tsx'
import { type EnvironmentController, environmentStateLabel } from './useManagedEnvironments.ts'

type Props = {
  environment: ManagedEnvironment
  controller: EnvironmentController
  /**
   * Selects the phone layout.
   */
  compact: boolean
  onAsk: (what: EnvironmentAsk) => void
}

/**
 * Trust states without an entry here are shown as 'Not trusted', so a new state needs its own
 * label if that text would mislead. The entries are message descriptors, which WideRow passes to t
 * while rendering.
 */
const TRUST_LABELS: Partial<Record<string, ReturnType<typeof msg>>> = {
  pinned: msg('Pinned'),
  observed: msg('Observed'),
}

/** The order of the row's buttons on the desktop. The most frequently used ones come first. */
const BAR_ORDER = ['connection', 'pair', 'toggle', 'edit', 'trust', 'upgrade', 'adopt', 'delete']

/**
 * Describes the newer version that is available for the machine's host. A running host keeps its version
 * until the user upgrades it.
 */
function describeUpgrade({ versions }: ManagedEnvironment): string | undefined {
  // With the own version 1.3 and the running version 1.2 an upgrade is described. With equal
  // versions, or before the versions are known, the result is undefined and both layouts leave out
  // the notice.
  if (!versions || !isVersionNewer(versions.own, versions.running)) return undefined
  return t('Version {version} is available for the host', { version: versions.own })
}

export function ManagedEnvironmentRow(props: Props) {
  // The layouts are separate components, so each has its own hook state, and switching between
  // them mounts a new one.
  return props.compact ? <PhoneRow {...props} /> : <WideRow {...props} />
}

function WideRow({ environment, controller, onAsk }: Props) {
  const { label, target, port, state, trust, lastError } = environment
  // While isConnecting is true, the row shows 'connecting' in place of the recorded state and
  // hides the last error, which belongs to an earlier attempt.
  const { actions, fingerprint, isConnecting } = useEnvironmentActions(environment, controller, {
    ask: onAsk,
  })
  const upgrade = describeUpgrade(environment)
  // Walks through BAR_ORDER, not through the actions, so the order is fixed. An id without a
  // matching action yields an empty array and disappears. An action whose id is missing from
  // BAR_ORDER gets no button, so a new action must be added there as well. Editing also needs the
  // right to manage.
  const shown = BAR_ORDER.flatMap((id) => actions.find((action) => action.id === id) ?? []).filter(
    ({ id }) => id !== 'edit' || controller.canManage,
  )
  // The native details element keeps track of whether the row is open, so no React state is needed
  // for it.
  return (
    <details className="group rounded-md hover:bg-row-hover open:bg-transparent">
      <summary className="flex h-row cursor-pointer items-center gap-2 rounded-md px-2 text-sm outline-focus">
        <Server aria-hidden className="size-4 shrink-0 text-muted" />
        <span className="truncate">{label}</span>
        <span className="min-w-0 flex-1 truncate text-xs text-muted">
          {target}
          {port && `:${port}`}
        </span>
        {upgrade && <ArrowUpCircle aria-hidden className="size-4 shrink-0 text-accent-soft-foreground" />}
        <span className="shrink-0 text-xs">{environmentStateLabel(isConnecting ? 'connecting' : state)}</span>
        <span className="shrink-0 text-xs text-muted">
          {t(TRUST_LABELS[trust.state] ?? msg('Not trusted'))}
        </span>
        <ChevronRight
          aria-hidden
          className="size-4 shrink-0 text-muted transition-transform group-open:rotate-90"
        />
      </summary>
      <div className="flex flex-col gap-2 px-2 pt-1 pb-3 pl-8">
        {lastError && !isConnecting && (
          <p className="text-sm wrap-anywhere text-danger">{translateErrorMessage(lastError)}</p>
        )}
        {upgrade && <p className="text-sm">{upgrade}</p>}
        <div className="flex flex-wrap gap-1">
          {shown.map(({ id, shortLabel, icon, isDisabled, isPending, isDanger, run }) => (
            <Button
              key={id}
              size="sm"
              variant={isDanger ? 'ghost' : 'secondary'}
              className={isDanger ? 'text-danger' : ''}
              isDisabled={isDisabled}
              isPending={isPending}
              onPress={run}
            >
              {icon}
              {shortLabel}
            </Button>
          ))}
        </div>
        <Fingerprint text={fingerprint} />
        {isConnecting && <Patience />}
      </div>
    </details>
  )
}

function PhoneRow({ environment, controller, onAsk }: Props) {
  const { label, target, state } = environment
  // Choosing a menu entry doesn't change this state here, so the sheet can go on to show the
  // loader, the fingerprint and the connecting notice.
  const [isOpen, setOpen] = useState(false)
  const upgrade = describeUpgrade(environment)
  // This layout has no place for the environment's last error, so refusals are passed to
  // showFailure. The wide row omits that callback and shows lastError in its details.
  const { actions, fingerprint, isConnecting } = useEnvironmentActions(environment, controller, {
    ask: onAsk,
    onRefused: showFailure,
  })
  // The menu entries get their pending and danger flags translated into a loader and a variant.
  // The chosen id is looked up again in the current actions, and an id that is no longer there
  // does nothing.
  return (
    <>
      <button type="button" className="m-sheet-action" onClick={() => setOpen(true)}>
        <Server aria-hidden className="size-4 shrink-0 text-muted" />
        <span className="flex min-w-0 flex-1 flex-col">
          <span className="truncate">{label}</span>
          <span className="truncate text-xs text-muted">
            {target} · {environmentStateLabel(isConnecting ? 'connecting' : state)}
          </span>
        </span>
      </button>
      {isOpen && (
        <MobileSheet label={label} onClose={() => setOpen(false)}>
          <div className="m-sheet-head">{label}</div>
          <SheetMenuList
            entries={actions.map(({ isDanger, isPending, ...action }) => ({
              ...action,
              ...(isPending && { trailingContent: <PixelLoader /> }),
              ...(isDanger && { variant: 'danger' as const }),
            }))}
            onChoose={(id) => actions.find((action) => action.id === id)?.run()}
          />
          <div className="px-4 pb-4">
            {upgrade && <p className="text-sm">{upgrade}</p>}
            <Fingerprint text={fingerprint} />
            {isConnecting && <Patience />}
          </div>
        </MobileSheet>
      )}
    </>
  )
}

function Fingerprint({ text }: { text: string | undefined }) {
  // Missing or empty text renders nothing, so callers needn't check it. The text can be selected
  // and breaks anywhere, because a fingerprint is long and has to be compared or copied.
  return text && <code className="font-mono text-xs break-all text-muted select-text">{text}</code>
}

/**
 * Shown by both layouts while connecting. The status role lets screen readers announce it without
 * interrupting.
 */
function Patience() {
  return (
    <p role="status" className="text-xs text-muted">
      {t('The first time, Quorvane installs itself on that machine. This can take a few minutes.')}
    </p>
  )
}
