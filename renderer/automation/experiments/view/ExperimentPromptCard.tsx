/*
 * Shows the prompt that an experiment was started with, its attachments and the branch it started
 * from. The attachments are rebuilt from the paths in the prompt's segments, so that the
 * composer's attachment bar can display them. A long prompt is cut off until the user expands it.
 */
import { GitBranch } from 'lucide-react'
import { useMemo, useState } from 'react'
import { AttachmentBar } from '../../../composer/attachments/AttachmentBar.tsx'
import type { Experiment } from '../../../contracts/records/automation/experiment.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { rich } from '../../../frame/text/rich.ts'
import { t } from '../../../frame/text/t.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { draftAttachmentsFromPaths } from '../../../state/drafts/draftAttachments.ts'
import { attachmentPreviewActions } from '../../../timeline/media/attachmentPreviewActions.ts'
import { useHostImageUrlResolver } from '../../../timeline/media/useHostImageUrlResolver.ts'

const CLAMPED_LENGTH = 320
/**
 * Must agree with the line-clamp-4 class below, which is written out and does not follow this
 * constant.
 */
const CLAMPED_LINES = 4

export function ExperimentPromptCard({ experiment, project }: { experiment: Experiment; project: Project }) {
  const { prompt, segments, baseBranch } = experiment
  const [isExpanded, setExpanded] = useState(false)
  const images = useHostImageUrlResolver(undefined)
  // Segments of other kinds map to an empty array, which flatMap drops, and missing segments give
  // an empty list. The path replaces each attachment's id, so the id stays the same when the list
  // is rebuilt.
  const attachments = useMemo(
    () =>
      draftAttachmentsFromPaths(
        (segments ?? []).flatMap((one) => (one.kind === 'attachment' ? one.path : [])),
      ).map((attachment) => ({ ...attachment, id: attachment.path })),
    [segments],
  )
  // Judged from the text, not from the rendered height. Five short lines count as long because 5
  // exceeds 4, and so does a single line of 321 characters, whereas one of exactly 320 does not.
  // Only a long prompt is clamped and gets the toggle.
  const isLong = prompt.length > CLAMPED_LENGTH || prompt.split('\n').length > CLAMPED_LINES
  return (
    <ContentSurface className="flex flex-col gap-2 p-3">
      <h2 className="text-xs font-medium text-muted">{t('Prompt')}</h2>
      <AttachmentBar
        attachments={attachments}
        layout="flush"
        imagesAsPreview
        imageUrlForPath={images.imageUrlForPath}
        {...attachmentPreviewActions(attachments, images, project.location)}
      />
      <p
        className={`wrap-anywhere whitespace-pre-wrap select-text ${isLong && !isExpanded ? 'line-clamp-4' : ''}`}
      >
        {prompt}
      </p>
      <div className="flex items-center gap-1.5 text-xs text-muted">
        <GitBranch aria-hidden className="size-3.5 shrink-0" />
        <span className="min-w-0 flex-1 truncate">
          {rich('Started from <code>{baseBranch}</code>', {
            code: <code className="font-mono" />,
            baseBranch,
          })}
        </span>
        {isLong && (
          <Button
            variant="ghost"
            size="sm"
            aria-expanded={isExpanded}
            onPress={() => setExpanded(!isExpanded)}
          >
            {isExpanded ? t('Show less') : t('Show more')}
          </Button>
        )}
      </div>
    </ContentSurface>
  )
}
