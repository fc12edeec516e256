/*
 * Renders a phone thread's row of chips and, above it, the one panel that is currently open. Chip
 * contents come from a single lookup keyed by chip, and the row's own state holds only which panel
 * was opened last and whether it is still open. A press on a chip updates that state, and the
 * panel's content is then picked by the same key. A chip or panel that goes away stays mounted for
 * the length of its exit animation, so what it renders has to cope with its data already being
 * gone.
 */
import { useEffect, useRef, useState } from 'react'
import { crewBindingFromConfig } from '../../../contracts/records/agents/crewBinding.ts'
import { useLinger } from '../../../frame/util/useLinger.ts'
import { useBackgroundTasksDockStore } from '../../../state/docks/useBackgroundTasksDockStore.ts'
import { BackgroundTasksDock } from '../../docks/backgroundTasks/BackgroundTasksDock.tsx'
import { ContextDock } from '../../docks/context/ContextDock.tsx'
import { useContextUsageSummary } from '../../docks/context/useContextUsageSummary.ts'
import { ErrorDocks } from '../../docks/ErrorDock.tsx'
import { GoalDock } from '../../docks/goal/GoalDock.tsx'
import { TodoDock } from '../../docks/TodoDock.tsx'
import { ProviderUsageCircle } from '../../../usage/meters/ProviderUsageCircle.tsx'
import { UsageChipPanel } from '../../../usage/thread/UsageChipPanel.tsx'
import { SubAgentDock } from '../../sub-agents/SubAgentDock.tsx'
import { useBubbleSlotRef } from '../bubbles/ComposerBubbleRow.tsx'
import { PullRequestChip } from '../bubbles/PullRequestChip.tsx'
import type { DockSurroundings } from '../dockSurroundings.ts'
import { ThreadSignInNotice } from '../notices/ThreadSignInNotice.tsx'
import { type Chip, CHIP_KEYS, type ChipKey, useThreadChips } from './useThreadChips.ts'

/** Must match the animations in `composeDock.css`. */
const EXIT_MS = 150
/**
 * These keys are drawn at the trailing end, in this order. The main part of the row filters them
 * out of `CHIP_KEYS`, so a key listed here isn't drawn twice.
 */
const TRAILING: readonly ChipKey[] = ['context', 'usage', 'auth']

/**
 * On a phone, there is no room for all the panels above the composer. Shows a chip for each, which opens it
 * above the chips, one at a time.
 */
export function ComposerChipsRow({ hidden, ...surroundings }: DockSurroundings & { hidden: boolean }) {
  const { thread, projectLocation } = surroundings
  const root = useRef<HTMLDivElement>(null)
  const chips = useThreadChips(surroundings)
  // Keeps the key after closing, because the panel still needs to know what to render while it
  // animates out. It is undefined only until the first chip is pressed.
  const [panel, setPanel] = useState<{ key: ChipKey; isOpen: boolean }>()
  const close = () => setPanel((shown) => shown && { ...shown, isOpen: false })
  // Closes the panel during rendering when the row is hidden or the panel's chip has nothing left
  // to show. This can't loop, because `close` sets `isOpen` to false, which makes the condition
  // false on the next pass.
  if (panel?.isOpen && (hidden || !chips[panel.key])) close()
  const openKey = panel?.isOpen ? panel.key : undefined
  // Stays true for `EXIT_MS` after the panel closes. Until then, the element remains without
  // `data-open`, which lets the exit animation play.
  const isPanelShown = useLinger(openKey !== undefined, EXIT_MS)

  // Listens only while a panel is open. Presses on the chips are inside `root` and so are ignored
  // here. Otherwise, pressing the open panel's chip would close the panel on pointerdown and the
  // click would open it again.
  useEffect(() => {
    if (!openKey) return
    function handlePress({ target }: PointerEvent) {
      // Ignore presses in a dialog that the open panel has opened. It is elsewhere in the DOM, and would
      // close with the panel.
      if (target instanceof Element && !root.current?.contains(target) && !target.closest('[role=dialog]'))
        close()
    }
    document.addEventListener('pointerdown', handlePress)
    return () => document.removeEventListener('pointerdown', handlePress)
  }, [openKey])

  function toggle(key: ChipKey) {
    if (key === 'backgroundTasks') useBackgroundTasksDockStore.getState().show(thread.id)
    // Pressing the open chip closes its panel, and pressing another one switches directly. With
    // `plan` open, a press on `plan` gives `{ key: 'plan', isOpen: false }`, and one on `goal`
    // gives `{ key: 'goal', isOpen: true }`.
    setPanel({ key, isOpen: key !== openKey })
  }

  const renderChip = (key: ChipKey) => (
    <ChipButton key={key} chip={chips[key]} isOpen={key === openKey} onPress={() => toggle(key)} />
  )
  // The JSX calls the hook `useBubbleSlotRef`, so don't add an early return above it. Hiding the
  // row is left to `data-hidden`, which also keeps the sub-agent registration and the bubble slot
  // mounted.
  return (
    <div ref={root} className="m-thread-chips" data-hidden={hidden || undefined}>
      <SubAgentDock registrationOnly threadId={thread.id} projectLocation={projectLocation} />
      {panel && isPanelShown && (
        <div className="m-chip-panel" data-open={panel.isOpen || undefined} data-keep-clear-of-toasts>
          <ChipPanelContent chipKey={panel.key} onClose={close} {...surroundings} />
        </div>
      )}
      <div className="m-chip-row">
        <div className="m-chip-row__main">
          <PullRequestChip compact thread={thread} />
          {CHIP_KEYS.filter((key) => !TRAILING.includes(key)).map(renderChip)}
        </div>
        <div className="m-chip-row__trailing">
          <div
            ref={useBubbleSlotRef('control', thread.id)}
            data-composer-bubble-slot="control"
            className="m-chip-row__scroll-slot"
          />
          {TRAILING.map(renderChip)}
        </div>
      </div>
    </div>
  )
}

/** A chip that has nothing left to show keeps its last content during its exit animation. */
function ChipButton({
  chip,
  isOpen,
  onPress,
}: {
  chip: Chip | undefined
  isOpen: boolean
  onPress: () => void
}) {
  // Holds the latest defined chip, so that the icon, label and count don't vanish before the
  // button has faded out.
  const [last, setLast] = useState(chip)
  // Setting state while rendering is fine here: React renders again with the same `chip`, which
  // then equals `last`.
  if (chip && chip !== last) setLast(chip)
  // `useLinger` must stay on the left of `||`, because a hook has to run on every render. `last`
  // is still undefined for a chip that has never had content.
  if (!useLinger(chip !== undefined, EXIT_MS) || !last) return null
  const { icon: Icon, label, count, tone, active, meter } = last
  return (
    <button
      type="button"
      className="m-chip"
      aria-expanded={isOpen}
      data-open={isOpen || undefined}
      data-tone={tone}
      data-active={active || undefined}
      data-exiting={!chip || undefined}
      disabled={!chip}
      onClick={onPress}
    >
      {Icon && <Icon />}
      {meter && (
        <ProviderUsageCircle
          kind={meter.providerId}
          windows={meter.windows}
          ringGroup={meter.ringGroup}
          size={18}
          showProviderIcon={false}
        />
      )}
      <span className="sr-only">{label}</span>
      {count && <span className="m-chip__count">{count}</span>}
    </button>
  )
}

/**
 * Picks the panel for a chip. A new `ChipKey` needs a case here, or its panel stays empty.
 */
function ChipPanelContent({
  chipKey,
  onClose,
  ...surroundings
}: DockSurroundings & { chipKey: ChipKey; onClose: () => void }) {
  const { thread, agentStatus, projectLocation, docks } = surroundings
  const threadId = thread.id
  // The hooks run for every key, before the switch, because the same instance gets another
  // `chipKey` when the user goes from one open panel to another.
  const context = useContextUsageSummary(thread, agentStatus)
  const crewBinding = crewBindingFromConfig(thread.config)
  const { goalDockState: goal, todoDockState: plan } = docks
  switch (chipKey) {
    case 'errors':
      return (
        <ErrorDocks threadId={threadId} errors={docks.errorDockStates} onDismiss={docks.onDismissError} />
      )
    // The plan may be gone while the panel is still animating out, hence the check. The dock is
    // always shown unfolded here, so a request to collapse it closes the whole panel instead.
    case 'plan':
      return (
        plan && (
          <TodoDock
            state={plan}
            placement="composer"
            collapsed={false}
            onCollapsedChange={onClose}
            onRetire={docks.onTodoDockRetire}
          />
        )
      )
    // Dismissing goes to the thread's docks, not to `onClose`. The panel closes by itself once the
    // goal's chip is gone.
    case 'goal':
      return (
        goal && (
          <GoalDock
            threadId={threadId}
            state={goal}
            placement="composer"
            onDismiss={docks.onGoalDockDismiss}
          />
        )
      )
    case 'backgroundTasks':
      return <BackgroundTasksDock threadId={threadId} placement="composer" onDismiss={onClose} />
    case 'context':
      return (
        context && (
          <ContextDock summary={context} threadId={threadId} crewBinding={crewBinding} onClose={onClose} />
        )
      )
    case 'usage':
      return <UsageChipPanel thread={thread} onClose={onClose} />
    case 'auth':
      return <ThreadSignInNotice {...surroundings} multilineDescription />
    // These three kinds share one dock component, which `kinds` limits to the kind of the pressed
    // chip.
    case 'subagent':
    case 'crossagent':
    case 'workflow':
      return (
        <SubAgentDock
          threadId={threadId}
          projectLocation={projectLocation}
          crewBinding={crewBinding}
          kinds={[chipKey]}
        />
      )
  }
}
