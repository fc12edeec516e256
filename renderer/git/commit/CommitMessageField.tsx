/*
 * Lets the user type a commit message or have an agent write it. The text lives in the review's
 * panel state rather than in the component, so typing goes through patchPanel and comes back as
 * the field's value. The host's agents and settings decide whether the generate button appears,
 * and the same button stops the agent while it writes. Submitting is left to the parent through
 * onSubmit.
 */
import { Archive, Sparkles, Square } from 'lucide-react'
import type { KeyboardEvent } from 'react'
import { useHostAgentStatuses } from '../../agents/statuses/hostAgentStatuses.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { TextArea } from '../../frame/controls/TextArea.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { t } from '../../frame/text/t.ts'
import { useSettingsOfHost } from '../../remote/settings/hostSettings.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { generateMessage, readersOf } from '../actions/commit.ts'
import { patchPanel } from '../actions/runPanelAction.ts'
import { stopWriting } from '../actions/stopWriting.ts'
import { commitGenCandidates, getCommitGenSettings } from '../agents/commitGen.ts'
import type { Review } from '../reviewTarget.ts'
import { useGitReviewPanelState } from '../useGitReviewActionStore.ts'
import { isSubmitChord } from '../../frame/util/isComposing.ts'

/**
 * Indexed by the number of icons that lie over the end of the field: 0, 1 or 2. With both the
 * stash note and the generate button, index 2 reserves the widest padding, so that text doesn't
 * run under them. A third icon would need a fourth entry.
 */
const CLEAR_OF_ICONS = ['', 'pe-10', 'pe-18']

type Props = { review: Review; isMerging: boolean; onSubmit: () => void }

export function CommitMessageField({ review, isMerging, onSubmit }: Props) {
  const { project, projectLocation } = review
  const { commitMessage, isCommitting, isGenerating, actionPhase, pullStashCommit } = useGitReviewPanelState(
    review.storeKey,
  )
  // The server of the location takes precedence over that of the project. Agents and settings must
  // both come from this host.
  const hostId = projectLocation.remoteServerId ?? project.remoteServerId
  const agents = useHostAgentStatuses(hostId, projectLocation)
  const provider = useSettingsOfHost(
    hostId,
    (all) => getCommitGenSettings(projectLocation.kind, all).provider,
  )
  const disabledAgents = useSettingsOfHost(hostId, (all) => all.disabledAgents)
  // Whether to show a note about changes that were stashed for this merge. The host reapplies them when the
  // merge ends, even if another client ends it.
  const hasStash = isMerging && pullStashCommit !== null
  const options = { readers: readersOf(review), disabledAgents }
  // Without a suitable agent, the button is hidden and the placeholder doesn't promise that an
  // empty message will be generated.
  const canGenerateMessage = commitGenCandidates(agents, provider, options).length > 0
  const isCompact = useCompactLayout()
  const label = t('Commit message')
  const stashNote = t('git.pull.reapplyAfterMerge')

  // Keys other than the submit chord keep their normal effect. For the chord, preventDefault keeps
  // the key press from also editing the text. The chord works even while the field is read-only,
  // so the parent has to ignore it when busy.
  function handleKeyDown(event: KeyboardEvent): void {
    if (!isSubmitChord(event)) return
    event.preventDefault()
    onSubmit()
  }

  // The generate button is disabled during other actions, but stays enabled while a message is
  // being generated, although actionPhase may be set then, because it is the way to stop the
  // agent.
  return (
    <div className="relative flex">
      <TextArea
        data-writes-on
        autoSize
        fullWidth
        rows={1}
        maxRows={8}
        aria-label={label}
        placeholder={canGenerateMessage && !isCompact ? t('Message, or empty to generate') : label}
        className={`content-center ${CLEAR_OF_ICONS[Number(canGenerateMessage) + Number(hasStash)]}`}
        value={commitMessage}
        // Read-only instead of disabled, so that the field keeps the focus for a retry.
        readOnly={isCommitting || isGenerating}
        onChange={({ target }) => patchPanel(review, { commitMessage: target.value })}
        onKeyDown={handleKeyDown}
      />
      <div className="absolute end-0.5 top-0 flex h-control items-center gap-1">
        {hasStash && (
          <Tooltip content={stashNote}>
            <span role="img" tabIndex={0} aria-label={stashNote} className="p-1 text-warning">
              <Archive className="size-4" />
            </span>
          </Tooltip>
        )}
        {canGenerateMessage && (
          <IconButton
            size="sm"
            label={isGenerating ? t('Stop writing the message') : t('Generate commit message')}
            tooltipDelay={0}
            tooltipPlacement="top"
            isDisabled={actionPhase !== null && !isGenerating}
            onPress={() => (isGenerating ? stopWriting(review) : void generateMessage(review))}
          >
            {isGenerating ? <Square /> : <Sparkles />}
          </IconButton>
        )}
      </div>
    </div>
  )
}
