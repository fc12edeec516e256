/*
 * Draws the toolbar above the changes in two forms: a wide bar with a button for each view option,
 * and a phone bar that puts the same options into a menu. Neither keeps state. The current values
 * come in through the props, and each press reports a change to the caller, which must pass new
 * props for it to show. Both share the menu that limits the view to one commit and the mark that
 * tells why commenting is off.
 */
import {
  ChevronDown,
  ChevronsDownUp,
  ChevronsUpDown,
  Columns2,
  GitCommitHorizontal,
  MessageSquareOff,
  PanelLeftClose,
  PanelLeftOpen,
  Pilcrow,
  Rows2,
  SlidersHorizontal,
  WrapText,
} from 'lucide-react'
import type { ReactNode } from 'react'
import type { PrCommit } from '../../../../contracts/records/git/pullRequest.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { Tooltip } from '../../../../frame/controls/Tooltip.tsx'
import { t } from '../../../../frame/text/t.ts'
import { type ActionMenuItem, ResponsiveActionMenu } from '../../parts/ResponsiveActionMenu.tsx'
import type { DiffViewOptions } from './PrFileDiffSection.tsx'

type Props = {
  options: DiffViewOptions
  /**
   * Gets only the options that change, so the caller must merge them into the current ones.
   */
  onOptions: (change: Partial<DiffViewOptions>) => void
  /**
   * Decides whether the one collapse button expands or collapses. If only some files are
   * collapsed, it is false and the button collapses the rest.
   */
  allCollapsed: boolean
  onCollapseAll: () => void
  onExpandAll: () => void
  /** Undefined if the forge can't return the changes of a single commit. */
  commits: readonly PrCommit[] | undefined
  /**
   * The full `oid` of the chosen commit, or undefined for all changes.
   */
  commitScope: string | undefined
  onCommitScope: (commit: string | undefined) => void
  /**
   * Shown as a tooltip and read to screen readers, so it must be translated text. Without it, the
   * mark is hidden.
   */
  commentsOffReason: string | undefined
}

/**
 * The file tree and the review controls only exist in the wide bar. `review` is placed at its end
 * as it is.
 */
type WideProps = Props & { isTreeOpen: boolean; onToggleTree: () => void; review: ReactNode }

const BAR = 'flex h-toolbar shrink-0 items-center gap-1 border-b border-border px-2'

/**
 * Takes out what only this bar needs, so that the remaining props can go to `CommitScopeMenu`
 * unchanged.
 */
export function PrChangesToolbar({ isTreeOpen, onToggleTree, review, ...props }: WideProps) {
  const { mode, wrap, hideWhitespace } = props.options
  return (
    <div role="toolbar" aria-label={t('Changes')} className={BAR}>
      <IconButton
        size="sm"
        tooltipDelay={0}
        label={isTreeOpen ? t('Hide the file tree') : t('Show the file tree')}
        onPress={onToggleTree}
      >
        {isTreeOpen ? <PanelLeftClose /> : <PanelLeftOpen />}
      </IconButton>
      <CommitScopeMenu {...props} />
      <CommentsOffMark reason={props.commentsOffReason} />
      <span className="flex-1" />
      <ViewToggle
        label={t('Side by side')}
        isActive={mode === 'split'}
        onPress={() => props.onOptions({ mode: 'split' })}
      >
        <Columns2 />
      </ViewToggle>
      <ViewToggle
        label={t('Unified')}
        isActive={mode === 'unified'}
        onPress={() => props.onOptions({ mode: 'unified' })}
      >
        <Rows2 />
      </ViewToggle>
      <ViewToggle
        label={t('Wrap long lines')}
        isActive={wrap}
        onPress={() => props.onOptions({ wrap: !wrap })}
      >
        <WrapText />
      </ViewToggle>
      <ViewToggle
        label={t('Hide whitespace changes')}
        isActive={hideWhitespace}
        onPress={() => props.onOptions({ hideWhitespace: !hideWhitespace })}
      >
        <Pilcrow />
      </ViewToggle>
      <IconButton
        size="sm"
        tooltipDelay={0}
        label={props.allCollapsed ? t('Expand all files') : t('Collapse all files')}
        onPress={props.allCollapsed ? props.onExpandAll : props.onCollapseAll}
      >
        {props.allCollapsed ? <ChevronsUpDown /> : <ChevronsDownUp />}
      </IconButton>
      {review}
    </div>
  )
}

type ToggleProps = { label: string; isActive: boolean; onPress: () => void; children: ReactNode }

/**
 * `isActive` is taken out because it also sets the colours. The label, the handler and the icon,
 * which is the child, are passed on with the rest.
 */
const ViewToggle = ({ isActive, ...props }: ToggleProps) => (
  <IconButton
    size="sm"
    tooltipDelay={0}
    isActive={isActive}
    className={isActive ? 'bg-default text-foreground' : ''}
    {...props}
  />
)

/**
 * Offers the same view options as the wide bar, as menu items with check marks. The ids must stay
 * unique within the menu's section.
 */
export function PrChangesPhoneToolbar(props: Props) {
  const { mode, wrap, hideWhitespace } = props.options
  const items: ActionMenuItem[] = [
    {
      id: 'split',
      label: t('Side by side'),
      icon: <Columns2 />,
      checked: mode === 'split',
      // The two layouts exclude each other, so an item sets its own mode instead of toggling.
      // Choosing the active one again changes nothing.
      onSelect: () => props.onOptions({ mode: 'split' }),
    },
    {
      id: 'unified',
      label: t('Unified'),
      icon: <Rows2 />,
      checked: mode === 'unified',
      onSelect: () => props.onOptions({ mode: 'unified' }),
    },
    {
      id: 'wrap',
      label: t('Wrap long lines'),
      icon: <WrapText />,
      checked: wrap,
      keepOpen: true,
      // Toggles from the value of this render. `keepOpen` leaves the menu open, so the user can
      // switch this and the whitespace option in one go.
      onSelect: () => props.onOptions({ wrap: !wrap }),
    },
    {
      id: 'whitespace',
      label: t('Hide whitespace changes'),
      icon: <Pilcrow />,
      checked: hideWhitespace,
      keepOpen: true,
      onSelect: () => props.onOptions({ hideWhitespace: !hideWhitespace }),
    },
    {
      id: 'collapse',
      label: props.allCollapsed ? t('Expand all files') : t('Collapse all files'),
      icon: props.allCollapsed ? <ChevronsUpDown /> : <ChevronsDownUp />,
      onSelect: props.allCollapsed ? props.onExpandAll : props.onCollapseAll,
    },
  ]
  // Names both the button and the menu that it opens.
  const label = t('View options')
  return (
    <div role="toolbar" aria-label={t('Changes')} className={`${BAR} h-auto py-1`}>
      <ResponsiveActionMenu
        label={label}
        placement="bottom start"
        sections={[{ id: 'view', items }]}
        trigger={
          <IconButton label={label}>
            <SlidersHorizontal />
          </IconButton>
        }
      />
      <CommitScopeMenu {...props} />
      <span className="flex-1" />
      <CommentsOffMark reason={props.commentsOffReason} />
    </div>
  )
}

/**
 * Lets the user choose between all changes and a single commit. The first item reports undefined,
 * the others report the commit's `oid`.
 */
function CommitScopeMenu({ commits, commitScope, onCommitScope }: Props) {
  // Without commits there is nothing to choose, whether the forge can't return them or the list is
  // empty.
  if (!commits || commits.length === 0) return null
  // If the scope is undefined or not in the list, `chosen` is undefined. The button then reads
  // "All changes" and the first item is checked, so exactly one choice is marked as long as each
  // `oid` is unique.
  const chosen = commits.find(({ oid }) => oid === commitScope)
  const allChanges = t('All changes')
  const label = t('Changes in one commit')
  const items: ActionMenuItem[] = [
    { id: 'all', label: allChanges, checked: !chosen, onSelect: () => onCommitScope(undefined) },
    ...commits.map((commit) => ({
      id: commit.oid,
      label: `${commit.abbreviatedOid} ${commit.messageHeadline}`,
      labelContent: <CommitName commit={commit} />,
      checked: commit === chosen,
      // Reports the full id. The abbreviated one is only for display.
      onSelect: () => onCommitScope(commit.oid),
    })),
  ]
  return (
    <ResponsiveActionMenu
      label={label}
      placement="bottom start"
      menuClassName="w-[min(20rem,100vw-2rem)]"
      sections={[{ id: 'commit-scope', items }]}
      trigger={
        <Button
          size="sm"
          variant="ghost"
          aria-label={`${label}: ${chosen?.messageHeadline ?? allChanges}`}
          className="max-w-72 min-w-0 shrink"
        >
          <GitCommitHorizontal />
          {chosen ? <CommitName commit={chosen} /> : allChanges}
          <ChevronDown className="text-muted" />
        </Button>
      }
    />
  )
}

/**
 * Used in the menu and on its button. Long headlines are cut off, so the button's `aria-label`
 * carries the whole headline.
 */
const CommitName = ({ commit }: { commit: PrCommit }) => (
  <span className="truncate">
    <span className="font-mono text-muted">{commit.abbreviatedOid}</span> {commit.messageHeadline}
  </span>
)

/**
 * An icon that explains itself by tooltip. It can take the focus although it does nothing when
 * pressed.
 */
function CommentsOffMark({ reason }: { reason: string | undefined }) {
  if (!reason) return null
  return (
    <Tooltip content={reason}>
      <span
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- keyboard users read the reason here
        tabIndex={0}
        role="img"
        aria-label={reason}
        className="grid size-control place-items-center text-muted"
      >
        <MessageSquareOff aria-hidden className="size-4" />
      </span>
    </Tooltip>
  )
}
