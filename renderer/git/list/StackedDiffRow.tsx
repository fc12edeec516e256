import { useState } from 'react'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import { memo } from '../../frame/text/memo.ts'
import { FileDiff } from '../diff/FileDiff.tsx'
import { isTooLarge } from '../diff/diffLimits.ts'
import { useReviewDiff } from '../diff/useReviewDiff.ts'
import type { Review } from '../reviewTarget.ts'
import { ChangedFileRow } from './ChangedFileRow.tsx'
import { fileSignature } from './fileSignature.ts'
import { loadGitFileDiff } from './loadGitFileDiff.ts'

type Props = {
  review: Review
  file: GitFileChange
  isExpanded: boolean
  wrapLines: boolean
  onToggle: (file: GitFileChange) => void
}

/** A row that expands to show its diff. */
export const StackedDiffRow = memo(function StackedDiffRow({
  review,
  file,
  isExpanded,
  wrapLines,
  onToggle,
}: Props) {
  const { path: filePath, staged } = file
  const [isEditing, setEditing] = useState(false)
  const diff = useReviewDiff({
    filePath,
    signature: fileSignature(file),
    isWanted: isExpanded && !isTooLarge(file),
    load: () => loadGitFileDiff({ projectLocation: review.projectLocation, filePath, staged }),
  })
  return (
    <>
      <div className={isExpanded ? 'sticky top-0 z-2 bg-content' : undefined}>
        <ChangedFileRow review={review} file={file} isExpanded={isExpanded} onPress={onToggle} />
      </div>
      {/*
       * A collapsed diff stays mounted while the user is writing a comment in it. Hide it by its height only,
       * because the diff view would unmount the comment's box if it had no width.
       */}
      {(isExpanded || isEditing) && (
        <div className={isExpanded ? 'isolate border-y border-border' : 'invisible h-0 overflow-hidden'}>
          <FileDiff
            target={review}
            file={file}
            diff={diff}
            layout="unified"
            wrapLines={wrapLines}
            onEditingChange={setEditing}
          />
        </div>
      )}
    </>
  )
})
