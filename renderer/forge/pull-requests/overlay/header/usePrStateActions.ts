/*
 * Derives which state changes a pull request offers and connects each of them to its handler in
 * the scope. The state and the forge's capabilities decide the list, the scope decides whether it
 * may be used, and `run` takes an id from that list back to the handler.
 */
import type { PrCapabilities } from '../../../../contracts/records/git/pullRequest.ts'
import { type Message, msg } from '../../../../frame/text/t.ts'
import { usePrMergeState } from '../../actions/usePrMergeState.ts'
import { prStateIcon } from '../../parts/PrIcons.tsx'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'

export type PrStateAction = { id: 'draft' | 'ready' | 'close' | 'reopen'; label: Message; danger?: boolean }

const CLOSE: PrStateAction = { id: 'close', label: msg('Close pull request'), danger: true }

function stateActions(state: string | undefined, capabilities: PrCapabilities | undefined): PrStateAction[] {
  if (state === 'open') {
    const toDraft: PrStateAction = { id: 'draft', label: msg('Convert to draft') }
    // Needs an explicit yes: with unknown capabilities, just closing is offered.
    return capabilities?.convertToDraft ? [toDraft, CLOSE] : [CLOSE]
  }
  if (state === 'draft') {
    const ready: PrStateAction = { id: 'ready', label: msg('Ready for review') }
    // The opposite default: "Ready for review" is offered unless `draft` is exactly `false`.
    return capabilities?.draft === false ? [CLOSE] : [ready, CLOSE]
  }
  // Any other state, including an unknown one, has no actions, which makes `canChange` false.
  return state === 'closed' ? [{ id: 'reopen', label: msg('Reopen pull request') }] : []
}

/** The pull request's state, and the actions that change it. */
export function usePrStateActions() {
  const { prKey, cacheKey, projectId, readOnly, actions } = usePrScope()
  const { state, tone, statusLabel, capabilities } = usePrMergeState(prKey, cacheKey, projectId)
  const items = stateActions(state, capabilities)
  // The keys must match the ids of `PrStateAction`, since `run` indexes this object with them.
  const runners = {
    close: actions.handleClosePr,
    reopen: actions.handleReopenPr,
    draft: actions.handleConvertPrToDraft,
    ready: actions.handleMarkPrReady,
  }
  return {
    state,
    tone,
    statusLabel,
    Icon: prStateIcon(state),
    items,
    canChange: items.length > 0 && !readOnly,
    busy: actions.prLoading,
    run: (id: PrStateAction['id']) => void runners[id](),
  }
}
