/*
 * Shows the dialog for moving a thread to another machine, and runs the transfer once the user
 * confirms. The chosen destination feeds the preview, whose answer decides which notices appear,
 * whether an agent can be picked and whether the move button is enabled. While a transfer runs,
 * `progress` is set and locks the modal with its controls. Success closes the dialog, while a
 * failure clears `progress` and shows the error.
 */
import { Info } from 'lucide-react'
import { useRef, useState } from 'react'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { isThreadAtRest } from '../../contracts/records/threads/threadStatus.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { formatBytes } from '../../frame/util/formatBytes.ts'
import { useProjectGroup } from '../../projects/groups/useProjectGroups.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { useThread } from '../../state/selectors/records.ts'
import { typedTransfer, useThreadTransferStore } from '../actions/useThreadTransferStore.ts'
import { type MovedAgent, MoveAgentPicker } from './MoveAgentPicker.tsx'
import { MoveNotices } from './MoveNotices.tsx'
import { MoveDestination, MoveWorkChips } from './moveDetails.tsx'
import { runThreadTransfer, type TransferProgress } from './runThreadTransfer.ts'
import { isTransferTargetOnline, transferDestinations, transferTargetOf } from './transferTargets.ts'
import { useTransferPreview } from './useTransferPreview.ts'

/** Moves a thread to another machine that has the same project. */
export function MoveThreadDialog({ sourceThreadId }: { sourceThreadId: string }) {
  const thread = useThread(sourceThreadId)
  const members = useProjectGroup(thread?.projectId)?.members
  // Renders nothing without a thread and its project group, so the state in MoveDialog is first
  // set up with both at hand.
  return thread && members && <MoveDialog thread={thread} members={members} />
}

function MoveDialog({ thread, members }: { thread: Thread; members: readonly Project[] }) {
  const runtime = remoteServers((state) => state.runtime)
  const [progress, setProgress] = useState<TransferProgress>()
  const [error, setError] = useState<string>()
  // Kept in a ref because only move() reads it. The picker's effect depends on its onChange
  // handler, which is created anew when this dialog renders, so storing the choice in state could
  // make the two trigger each other endlessly.
  const movedAgent = useRef<MovedAgent>(undefined)
  // Keep the prompt in this component, because its text field is removed while the selected machine hasn't
  // answered yet or can't be reached.
  const [typed] = useState(() => typedTransfer.read())
  // A prompt that was kept for another thread is ignored.
  const [prompt, setPrompt] = useState(typed?.threadId === thread.id ? typed.prompt : '')
  const close = useThreadTransferStore((state) => state.close)

  // A member without a transfer target becomes an empty list here and so drops out.
  const destinations = transferDestinations(thread, members).flatMap(
    (member) => transferTargetOf(member) ?? [],
  )
  const isOnline = ({ target }: (typeof destinations)[number]) => isTransferTargetOnline(target, runtime)
  // Keep the chosen machine, even if it can't be reached for a moment.
  const [chosenId, setChosenId] = useState(
    () => (typed?.threadId === thread.id && typed.destinationId) || destinations.find(isOnline)?.member.id,
  )
  // The chosen machine wins even while it is offline, then the first one online, then the first in
  // the list. If none was online when the dialog opened, `chosenId` is undefined, and the first
  // machine shows until another comes online. The result is undefined only if the list is empty.
  const destination =
    destinations.find(({ member }) => member.id === chosenId) ??
    destinations.find(isOnline) ??
    destinations[0]
  // The destination is kept along with the prompt, so that the state above can start from both. A
  // prompt of nothing but spaces counts as none.
  typedTransfer.useKept(
    undefined,
    prompt.trim() ? { threadId: thread.id, prompt, destinationId: chosenId } : undefined,
  )
  const online = destination !== undefined && isOnline(destination)
  // Only a reachable machine is handed to the preview. For an offline one, the notices ask the
  // user to connect first.
  const preview = useTransferPreview(thread, online ? destination : undefined)
  const { found } = preview

  const isBusy = progress !== undefined
  const stopFirst = thread.presentationMode === 'gui' && !isThreadAtRest(thread)
  // A busy source doesn't disable the button, because `stopFirst` covers a gui thread whose agent
  // is still working.
  const blocker = found?.source.blocker === 'busy' ? undefined : found?.source.blocker
  // True only if the source has git and the project exists on the destination without it. A
  // project that is missing there gives false, because it has its own warning and disables the
  // button by itself.
  const isNotGit = Boolean(found?.source.git && found.project && !found.project.git)
  const hasAgents = found !== undefined && found.agents.length > 0
  // An empty list alone doesn't prevent the move. A host that doesn't report its agents gives an
  // empty list with `sourceAgentReady` true, so the thread can still move, just without the
  // picker. An empty list with `sourceAgentReady` false does prevent it.
  const hasNoAgent = found !== undefined && !found.sourceAgentReady && !hasAgents
  const canMove = !isBusy && online && Boolean(found?.project) && !isNotGit && !blocker && !hasNoAgent

  async function move(): Promise<void> {
    // `canMove` includes `isBusy`, so a press during a running transfer does nothing.
    if (!canMove || !destination) return
    const { target, hostProjectId: projectId } = destination
    setError(undefined)
    // Set before the first await, so the dialog locks at once and doesn't depend on the first
    // progress report.
    setProgress({ phase: 'packaging' })
    try {
      // The prompt and the agent are passed only if there was a picker to choose them in.
      // Otherwise `hasAgents` is false, and spreading false adds no properties.
      const moved = await runThreadTransfer({
        thread,
        target,
        projectId,
        stopFirst,
        ...(hasAgents && { continuePrompt: prompt, agent: movedAgent.current }),
        onProgress: setProgress,
      })
      toast.success(t('Thread moved to {label}', { label: target.label }))
      const { branch } = moved
      if (moved.branchRenamed && branch) toast.success(t('Its branch there is {branch}', { branch }))
      // The thread has already moved at this point, so this is only a toast, and the dialog closes
      // as after any other success.
      if (moved.continueFailed) {
        toast.danger(t("The thread was moved, but its agent couldn't continue. Send it a message."))
      }
      close()
    } catch (failure) {
      setError(translateErrorMessage(failure))
      // Unlocks the dialog with the prompt and the chosen machine still in place, so the user can
      // try again.
      setProgress(undefined)
    }
  }

  // Prefers the name of the member that the thread belongs to, since members of a group can have
  // different names.
  const projectName = members.find(({ id }) => id === thread.projectId)?.name ?? members[0]?.name ?? ''
  return (
    <Modal
      isOpen
      size="lg"
      className="max-w-190"
      onOpenChange={close}
      isLocked={isBusy}
      isEdited={prompt.trim() !== ''}
      title={
        <span className="flex items-center gap-1">
          {t('Move to another machine')}
          <MoveExplanation />
        </span>
      }
      footer={
        <>
          <Button variant="ghost" isDisabled={isBusy} onPress={close}>
            {t('Cancel')}
          </Button>
          <Button variant="primary" isDisabled={!canMove} isPending={isBusy} onPress={() => void move()}>
            {t(stopFirst ? 'Stop and move' : 'Move')}
          </Button>
        </>
      }
    >
      {destination ? (
        <div className="flex flex-col gap-3">
          <MoveDestination
            destination={destination}
            all={destinations}
            isDisabled={isBusy}
            onChoose={(memberId) => {
              setChosenId(memberId)
              // The error came from a transfer to the machine chosen before, so it doesn't apply
              // to the new one.
              setError(undefined)
            }}
          />
          <MoveNotices
            thread={thread}
            destination={destination}
            projectName={projectName}
            preview={preview}
            facts={{ online, stopFirst, blocker, isNotGit, hasAgents }}
          />
          {found && hasAgents && (
            <MoveAgentPicker
              // Reset the choices when another machine is selected, because each machine has its own agents.
              key={`${destination.member.id}:${preview.attempt}`}
              thread={thread}
              location={destination.member.location}
              agents={found.agents}
              isSourceAgentReady={found.sourceAgentReady}
              stopFirst={stopFirst}
              isDisabled={isBusy}
              prompt={prompt}
              onPromptChange={setPrompt}
              onChange={(moved) => {
                movedAgent.current = moved
              }}
            />
          )}
          {found?.source.git && !blocker && <MoveWorkChips git={found.source.git} />}
          {progress && (
            <p role="status" className="text-sm text-muted tabular-nums">
              {progressText(progress, destination.target.label)}
            </p>
          )}
          <FormError text={error} />
        </div>
      ) : (
        <p className="text-muted">
          {t('No other machine can take {projectName}. Pair one first.', { projectName })}
        </p>
      )}
    </Modal>
  )
}

function MoveExplanation() {
  const [isOpen, setOpen] = useState(false)
  const label = t("What's moved")
  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={setOpen}
      label={label}
      trigger={
        <IconButton size="sm" label={label} tooltip={false} onPress={() => setOpen(true)}>
          <Info />
        </IconButton>
      }
    >
      <p className="max-w-80 p-3 text-sm">
        {t(
          'The conversation, the branch and your uncommitted changes will be moved. Files that git ignores stay here.',
        )}
      </p>
    </ResponsiveMenuSurface>
  )
}

/**
 * Only the transferring phase carries byte counts; the other texts depend on the phase alone, or
 * on the target's label.
 */
function progressText(progress: TransferProgress, targetLabel: string): string {
  switch (progress.phase) {
    case 'stopping':
      return t('Stopping the agent…')
    case 'packaging':
      return t('Packing the thread…')
    case 'transferring': {
      const { transferred, total } = progress
      return t('Sending {sent} of {total}…', { sent: formatBytes(transferred), total: formatBytes(total) })
    }
    case 'restoring':
      return t('Restoring on {targetLabel}…', { targetLabel })
    case 'finishing':
      return t('Finishing…')
    default:
      // Makes type checking fail if a phase is added without a case above.
      return progress satisfies never
  }
}
