/*
 * Turns the transfer preview and the dialog's facts into messages: a note about moves without
 * files, a list of warnings, a preview error with a retry button, and a waiting line. Each
 * condition is checked on its own, so several messages can show together. Whether the move may
 * start is decided by the dialog, not here.
 */
import { Info, TriangleAlert } from 'lucide-react'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { msg, t } from '../../frame/text/t.ts'
import { useAgentOfKind } from '../../timeline/rows/useAgentOfKind.ts'
import type { TransferDestination } from './transferTargets.ts'
import type { PreviewState } from './useTransferPreview.ts'

type Props = {
  thread: Thread
  destination: TransferDestination
  projectName: string
  preview: PreviewState
  facts: {
    online: boolean
    stopFirst: boolean
    blocker: string | null | undefined
    isNotGit: boolean
    hasAgents: boolean
  }
}

/**
 * A code without an entry adds no warning. The entries pass through t() when the notices render.
 */
const BLOCKERS: Partial<Record<string, ReturnType<typeof msg>>> = {
  not_chat: msg('Only chats can be moved.'),
  no_history: msg('There is nothing to move yet.'),
  unsupported_location: msg("Threads of this project can't be moved."),
}

/** Shows what the user should know before the move, and what prevents it. */
export function MoveNotices({ thread, destination, projectName, preview, facts }: Props) {
  const { label: targetLabel, viaThisComputer } = destination.target
  const { found, error, retry } = preview
  const { online, stopFirst, blocker, isNotGit, hasAgents } = facts
  const sourceAgentLabel = useAgentOfKind(thread)(thread.agentKind)?.label ?? thread.agentKind
  const blockerText = BLOCKERS[blocker ?? '']
  // Stays false until the preview has arrived, so a missing answer isn't shown as a missing agent.
  const isAgentMissing = found !== undefined && !found.sourceAgentReady
  // Each condition gives either a text or a value such as false or undefined, which the filter
  // drops. For an online target that is reached through this computer, with no preview yet and
  // nothing else to report, only the text about this computer remains. The texts also serve as
  // React keys below, so they must differ from each other.
  const warnings = [
    blockerText && t(blockerText),
    stopFirst && t('The agent will be stopped first, and then continue on {targetLabel}.', { targetLabel }),
    !online && t('{targetLabel} is offline. Connect to it first.', { targetLabel }),
    viaThisComputer &&
      t('{targetLabel} is reached through this computer and needs it to stay on.', { targetLabel }),
    found &&
      !found.project &&
      t('The project is missing on {targetLabel}. Add it there first.', { targetLabel }),
    isNotGit && t("{projectName} isn't a git repository on {targetLabel}.", { projectName, targetLabel }),
    isAgentMissing &&
      (hasAgents
        ? t("{sourceAgentLabel} isn't installed on {targetLabel}. Choose another agent.", {
            sourceAgentLabel,
            targetLabel,
          })
        : t("{sourceAgentLabel} isn't installed on {targetLabel}, nor is any other agent.", {
            sourceAgentLabel,
            targetLabel,
          })),
  ].filter((text) => typeof text === 'string')
  // The note about files waits until no blocker is left, since a blocked thread isn't moved at
  // all. The loader needs an online target, so an offline one shows its warning and not an endless
  // wait, and an error replaces the loader.
  return (
    <>
      {found && !blocker && !found.source.git && (
        <p className="flex gap-2 text-sm text-muted">
          <Info aria-hidden className="mt-0.5 size-4 shrink-0" />
          {t('The conversation will be moved without files.')}
        </p>
      )}
      {warnings.map((text) => (
        <p key={text} className="flex gap-2 text-sm">
          <TriangleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-warning" />
          {text}
        </p>
      ))}
      {error !== undefined && (
        <div className="flex items-center gap-2 text-sm">
          <p role="alert" className="min-w-0 flex-1 wrap-anywhere text-danger">
            {error}
          </p>
          <Button size="sm" variant="secondary" onPress={retry}>
            {t('Retry')}
          </Button>
        </div>
      )}
      {online && !found && error === undefined && (
        <p role="status" className="flex items-center gap-2 text-sm text-muted">
          <PixelLoader size="sm" />
          {t('Asking {targetLabel}…', { targetLabel })}
        </p>
      )}
    </>
  )
}
