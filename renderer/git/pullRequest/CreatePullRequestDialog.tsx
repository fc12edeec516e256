import { Dropdown } from '@heroui/react/dropdown'
import { ArrowRight, ChevronDown, GitPullRequestCreate, GitPullRequestDraft, Sparkles } from 'lucide-react'
import type { KeyboardEvent } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { DropdownRoot } from '../../frame/controls/menu/DropdownRoot.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { TextArea } from '../../frame/controls/TextArea.tsx'
import { msg, t } from '../../frame/text/t.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { canWriteTexts } from '../actions/commit.ts'
import { createPullRequest, generatePrSummary } from '../actions/createPullRequest.ts'
import { patchPanel } from '../actions/runPanelAction.ts'
import { PHASE_LABELS } from '../commit/phaseLabels.ts'
import { SlowWriterNotice } from '../commit/SlowWriterNotice.tsx'
import { SplitButton } from '../commit/SplitButton.tsx'
import type { Review } from '../reviewTarget.ts'
import { newPullRequestForm, useGitReviewPanelState } from '../useGitReviewActionStore.ts'
import type { NewPullRequest } from './newPullRequest.ts'
import { isSubmitChord } from '../../frame/util/isComposing.ts'

type Props = { review: Review; wanted: NewPullRequest; isOpen: boolean; onClose: () => void }

/** Title, description and target of a new pull request. The typed texts are kept when the dialog closes. */
export function CreatePullRequestDialog({ review, wanted, isOpen, onClose }: Props) {
  const { branch, defaultTarget } = wanted
  const { isGeneratingPr, isCreatingPr, actionPhase } = useGitReviewPanelState(review.storeKey)
  const form = newPullRequestForm(review, wanted)
  const { prTitle, prBody, prTargetBranch } = useGitReviewPanelState(form.storeKey)
  const list = useGitStatusStore((state) => state.branches[review.project.id])
  const local = (list?.branches ?? []).flatMap(({ name, isRemote }) => (isRemote ? [] : name))
  const targets = [...new Set([defaultTarget, ...local])].filter((name) => name !== branch)
  // Disable the form while this is true. Texts typed now would be overwritten, or cleared without being sent.
  const isWriting = isCreatingPr || isGeneratingPr
  const isBusy = isWriting || actionPhase !== null

  async function create(isDraft: boolean): Promise<void> {
    if (await createPullRequest(review, wanted, isDraft)) onClose()
  }
  function submitByKey(event: KeyboardEvent): void {
    if (!isSubmitChord(event) || isBusy) return
    event.preventDefault()
    void create(false)
  }
  return (
    <Modal
      isOpen={isOpen}
      onOpenChange={(open) => !open && onClose()}
      title={t('Create a pull request')}
      footer={
        <>
          <Button variant="ghost" onPress={onClose}>
            {t('Cancel')}
          </Button>
          <SplitButton
            main={{ label: t('Create'), icon: GitPullRequestCreate, run: () => create(false) }}
            others={[
              {
                id: 'draft',
                label: t('Create as a draft'),
                icon: GitPullRequestDraft,
                run: () => create(true),
              },
            ]}
            menuLabel={t('Other ways to create it')}
            isDisabled={isBusy}
            busyText={isCreatingPr && (actionPhase ? t(PHASE_LABELS[actionPhase]) : t('Create'))}
          />
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <div className="flex min-w-0 items-center gap-2 text-sm text-muted">
          <span className="truncate font-mono">{branch}</span>
          <ArrowRight
            role="img"
            aria-label={t(msg('into', 'between two branches: what is merged into what'))}
            className="size-3.5 shrink-0"
          />
          <DropdownRoot>
            <Button
              size="sm"
              variant="secondary"
              aria-label={t('Target branch {branch}', { branch: prTargetBranch ?? defaultTarget })}
              className="min-w-0 font-mono"
            >
              <span className="truncate">{prTargetBranch ?? defaultTarget}</span>
              <ChevronDown />
            </Button>
            <Dropdown.Popover placement="bottom start" className="max-h-72 overflow-y-auto">
              <Dropdown.Menu
                selectionMode="single"
                selectedKeys={[prTargetBranch ?? defaultTarget]}
                onAction={(key) =>
                  patchPanel(form, { prTargetBranch: key === defaultTarget ? null : String(key) })
                }
              >
                {targets.map((name) => (
                  <Dropdown.Item key={name} id={name} textValue={name}>
                    {name}
                    <Dropdown.ItemIndicator />
                  </Dropdown.Item>
                ))}
              </Dropdown.Menu>
            </Dropdown.Popover>
          </DropdownRoot>
        </div>
        <div className="flex items-start gap-2">
          <TextArea
            autoFocus
            autoSize
            fullWidth
            rows={1}
            maxRows={3}
            aria-label={t('Title')}
            placeholder={t('Title')}
            value={prTitle}
            readOnly={isWriting}
            onChange={({ target }) => patchPanel(form, { prTitle: target.value })}
            onKeyDown={submitByKey}
          />
          <IconButton
            label={t('Write title and description')}
            tooltipDelay={0}
            isDisabled={isGeneratingPr || actionPhase !== null || !canWriteTexts(review)}
            onPress={() => void generatePrSummary(review, wanted)}
          >
            {isGeneratingPr ? <PixelLoader size="xs" /> : <Sparkles />}
          </IconButton>
        </div>
        <TextArea
          fullWidth
          rows={8}
          aria-label={t('Description')}
          placeholder={t('What changes, and why')}
          value={prBody}
          readOnly={isWriting}
          onChange={({ target }) => patchPanel(form, { prBody: target.value })}
        />
        <SlowWriterNotice review={review} />
      </div>
    </Modal>
  )
}
