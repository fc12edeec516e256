import { FilePen, Minus, Plus, Undo2 } from 'lucide-react'
import {
  type GitFileChange,
  isCommittable,
  isIncludedInCommitAll,
} from '../../contracts/records/git/gitStatus.ts'
import type { ContextMenuItem } from '../../frame/controls/menu/contextMenuEntry.ts'
import { t } from '../../frame/text/t.ts'
import { HEADER_ICON_BUTTON_CLASS } from '../../shell/chrome/chromeClasses.ts'
import type { Review } from '../reviewTarget.ts'
import { discardAll, discardFile, openInEditor, toggleAllStaged, toggleStaged } from './fileActions.tsx'

export type RowAction = ContextMenuItem & { run: () => Promise<void> }

export function fileRowActions(review: Review, file: GitFileChange): RowAction[] {
  const { staged, status, isRepository } = file
  const { readOnlyReason } = review
  // Offer no actions for changes inside a nested repository, because they have to be committed there.
  if (!isCommittable(file)) return []
  const actions: (RowAction | false)[] = [
    !isRepository &&
      status !== 'D' && {
        id: 'open',
        label: t('Open in editor'),
        icon: <FilePen />,
        run: () => openInEditor(review, file),
      },
    !readOnlyReason &&
      !isRepository &&
      !staged &&
      status !== 'U' && {
        id: 'discard',
        label: t('Discard changes'),
        icon: <Undo2 />,
        variant: 'danger',
        run: () => discardFile(review, file),
      },
    !readOnlyReason && {
      id: 'stage',
      label: staged ? t('Unstage') : t('Stage'),
      icon: staged ? <Minus /> : <Plus />,
      run: () => toggleStaged(review, file),
    },
  ]
  return actions.filter((action) => action !== false)
}

export function groupActions(review: Review, staged: boolean, files: readonly GitFileChange[]): RowAction[] {
  if (review.readOnlyReason) return []
  const run = () => toggleAllStaged(review, staged)
  if (staged) return [{ id: 'stage', label: t('Unstage all'), icon: <Minus />, run }]
  const actions: (RowAction | false)[] = [
    files.some((file) => isIncludedInCommitAll(file) && !file.isRepository) && {
      id: 'discard',
      label: t('Discard all'),
      icon: <Undo2 />,
      variant: 'danger',
      run: () => discardAll(review),
    },
    { id: 'stage', label: t('Stage all'), icon: <Plus />, run },
  ]
  return actions.filter((action) => action !== false)
}

/**
 * The buttons of a row, which needs the class `group/row`. They are shown while the row is hovered or has the
 * keyboard focus, and also for the moment in which the focus moves from one button to the next. A screen of
 * rows has a hundred of these buttons, so they are plain HTML, which is faster than the component library.
 */
export function RowActionButtons({ actions }: { actions: RowAction[] }) {
  return (
    <span className="hidden shrink-0 items-center group-hover/row:flex group-[:focus-within:not(:has(:focus:not(:focus-visible)))]/row:flex">
      {actions.map(({ id, label, icon, variant, run }) => (
        <button
          key={id}
          type="button"
          title={label}
          aria-label={label}
          className={`${HEADER_ICON_BUTTON_CLASS} ${variant ? 'hover:text-danger!' : ''}`}
          onClick={() => void run()}
        >
          {icon}
        </button>
      ))}
    </span>
  )
}

/** Hides an element while the row's buttons take its place. */
export const UNTIL_ACTIONS_SHOW =
  'group-hover/row:hidden group-[:focus-within:not(:has(:focus:not(:focus-visible)))]/row:hidden'
