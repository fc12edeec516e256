/*
 * Renders the inside of a menu row, its action buttons, its accessible name and its tooltip. The
 * buttons are positioned separately over the end of the row, so RowActionsSpace must reserve
 * exactly the width that MenuRowActions fills. Both ask the same two predicates which buttons a
 * row has. The visible text and the accessible name both split labels with splitModelLabel, so
 * that they agree.
 */
import { GripVertical, Plus, Star, X, Zap } from 'lucide-react'
import type { ComponentProps } from 'react'
import { t } from '../../frame/text/t.ts'
import { AgentProviderIcon } from '../icon/AgentProviderIcon.tsx'
import type { CrewItem, ModelItem, SelectableMenuItem } from './modelMenuItem.ts'
import { parseModelPrice } from './modelMenuRegistries.ts'
import { splitModelLabel } from './modelPickRows.ts'

/**
 * A crew with six helpers shows four icons; the tooltip still gives the full details.
 */
const MAX_HELPER_ICONS = 4

/**
 * After models and crews, only the row that creates a crew is left. The fast setting affects model
 * rows alone.
 */
export function MenuRowContent({ item, isFast }: { item: SelectableMenuItem; isFast: boolean }) {
  if (item.type === 'model') return <ModelRowContent item={item} isFast={isFast} />
  if (item.type === 'crew') return <CrewRowContent item={item} />
  return (
    <>
      <Plus aria-hidden className="size-3.5 shrink-0 text-muted" />
      <span className="shrink-0">{item.label}</span>{' '}
      <span className="flex-1 truncate text-xs text-muted">{item.meta}</span>
    </>
  )
}

function ModelRowContent({ item, isFast }: { item: ModelItem; isFast: boolean }) {
  // Rows without a favourite button show their label whole. Other labels are split, so that the
  // hint can appear in the muted text.
  const { name, hint } = item.hideFavoriteToggle ? { name: item.label } : splitModelLabel(item.label)
  // An option hint replaces both other details, even if it is empty. Otherwise a hint 'Preview'
  // and a context '1M' give 'Preview · 1M', and a missing part leaves no stray dot.
  const details = item.optionHint ?? [hint, item.contextDescription].filter(Boolean).join(' · ')
  return (
    <>
      {item.showProviderIcon && (
        <AgentProviderIcon
          kind={item.providerKind}
          icon={item.providerIcon}
          fallbackLabel={item.providerLabel}
          className="size-3.5"
        />
      )}
      <span className="flex min-w-0 flex-1 items-center gap-1.5">
        <span className="truncate">{name}</span>{' '}
        {item.supportsFast && (
          <Zap aria-hidden className={`size-3 shrink-0 text-muted ${isFast ? 'fill-current' : ''}`}>
            <title>{fastLabel(isFast)}</title>
          </Zap>
        )}
        {details && (
          <span className="flex-1 truncate text-xs text-muted before:content-['·_']">{details}</span>
        )}
      </span>
      {item.priceLine && (
        <span className="max-w-[55%] truncate text-xs text-muted tabular-nums">{item.priceLine}</span>
      )}
      {item.subProviderLabel && (
        <span className="max-w-[45%] truncate text-xs text-muted">{item.subProviderLabel}</span>
      )}
    </>
  )
}

/**
 * The agent kinds serve as React keys, so helperKinds must not contain duplicates.
 */
function CrewRowContent({ item }: { item: CrewItem }) {
  return (
    <>
      <span className="flex-1 truncate">{item.name}</span>{' '}
      <span title={item.details} className="flex max-w-[55%] items-center gap-1.5 text-xs text-muted">
        <AgentProviderIcon kind={item.leadKind} className="size-3.5" />
        <span className="me-1 truncate">{item.leadLabel}</span>
        {item.helperKinds.slice(0, MAX_HELPER_ICONS).map((kind) => (
          <AgentProviderIcon key={kind} kind={kind} className="size-3" />
        ))}
      </span>
    </>
  )
}

/** Reserves the space for `MenuRowActions` at the end of a row. */
export function RowActionsSpace({ item, canDrag }: { item: ModelItem | CrewItem; canDrag: boolean }) {
  if (!hasActions(item)) return null
  // Counts the buttons of MenuRowActions: the star, plus one each for removing and dragging. A
  // recent row that can be dragged reserves three. The button widths, 6 and 10 for coarse
  // pointers, must match the sizes in RowButton, and canDrag must agree with whether a dragHandle
  // is passed.
  const count = 1 + Number(isRecentRow(item)) + Number(canDrag)
  return (
    <span
      className="-me-1 shrink-0 [--button:--spacing(6)] pointer-coarse:[--button:--spacing(10)]"
      style={{ width: `calc(${count} * var(--button))` }}
    />
  )
}

/**
 * Used for both the reserved space and the buttons, so a change here keeps them in step.
 */
const hasActions = (item: ModelItem | CrewItem) => item.type === 'crew' || !item.hideFavoriteToggle
const isRecentRow = (item: ModelItem | CrewItem) =>
  item.type === 'crew' ? item.isRecent === true : item.recentRef !== undefined

type ActionsProps = Pick<ComponentProps<'span'>, 'style' | 'onPointerMove'> & {
  item: ModelItem | CrewItem
  rowId: string
  /** Only the buttons of the active row can be reached with the Tab key. */
  isActive: boolean
  /** All rows of a sheet show their buttons, because there is no hover. */
  mobile: boolean
  /**
   * Props from the drag and drop code for the grip button. Crews get no grip, even if this is set.
   */
  dragHandle?: ComponentProps<'button'>
  onToggleFavorite: (item: ModelItem | CrewItem) => void
  onRemoveRecent: (item: ModelItem | CrewItem) => void
}

/**
 * The remaining props, style and onPointerMove, go to the group, so the caller decides its
 * vertical position.
 */
export function MenuRowActions({
  item,
  rowId,
  isActive,
  mobile,
  dragHandle,
  onToggleFavorite,
  onRemoveRecent,
  ...place
}: ActionsProps) {
  if (!hasActions(item)) return null
  // Buttons of other rows leave the Tab order but can still be clicked.
  const tabIndex = isActive ? 0 : -1
  // Despite its name, this holds the class that hides a button. It changes only the opacity and
  // only for fine pointers, so the layout doesn't shift and touch users see the buttons. The star
  // of a favourite ignores it and stays visible as a marker.
  const revealed = isActive || mobile ? '' : 'pointer-fine:opacity-0'
  return (
    <span {...place} role="group" aria-labelledby={rowId} className="absolute end-1 flex items-center">
      {isRecentRow(item) && (
        <RowButton
          aria-label={t('Remove from recent')}
          tabIndex={tabIndex}
          className={revealed}
          onClick={() => onRemoveRecent(item)}
        >
          <X aria-hidden className="size-3.5" />
        </RowButton>
      )}
      {dragHandle && item.type === 'model' && (
        <RowButton
          aria-label={t('Move {name}', { name: splitModelLabel(item.label).name })}
          aria-roledescription={t('Sortable')}
          tabIndex={tabIndex}
          className={`cursor-grab touch-none ${revealed}`}
          {...dragHandle}
        >
          <GripVertical aria-hidden className="size-3.5" />
        </RowButton>
      )}
      <RowButton
        aria-label={item.isFavorite ? t('Remove from favourites') : t('Add to favourites')}
        tabIndex={tabIndex}
        className={item.isFavorite ? '' : revealed}
        onClick={() => onToggleFavorite(item)}
      >
        <Star aria-hidden className={`size-3.5 ${item.isFavorite ? 'fill-current' : ''}`} />
      </RowButton>
    </span>
  )
}

/**
 * The caller's props come after onMouseDown, so a drag handle with its own onMouseDown replaces
 * the one that keeps the focus. The class name is taken out first, so that it is added to the base
 * classes instead of replacing them.
 */
function RowButton({ className, ...props }: ComponentProps<'button'>) {
  return (
    <button
      type="button"
      // Keep the focus in the search field.
      onMouseDown={(event) => event.preventDefault()}
      {...props}
      className={`grid size-6 place-items-center rounded-sm text-muted outline-none hover:text-foreground focus-visible:ring-2 focus-visible:ring-focus pointer-coarse:size-10 ${className}`}
    />
  )
}

/**
 * Returns the accessible name of a row. It includes the agent, because screen readers don't associate rows
 * with the headers.
 */
export function menuRowLabel(item: SelectableMenuItem, isFast: boolean): string {
  if (item.type === 'new-crew') return `${item.label}, ${item.meta}`
  // The details have one entry per line; commas make them read as one list.
  if (item.type === 'crew') return [item.name, item.leadLabel, ...item.details.split('\n')].join(', ')
  if (item.hideFavoriteToggle) return [item.label, item.optionHint].filter(Boolean).join(', ')
  const { label, providerLabel, subProviderLabel, contextDescription, priceLine, supportsFast } = item
  const { name, hint } = splitModelLabel(label)
  const parts = [
    // Start with the same text that the row shows, because users of voice control say what they see.
    hint ? `${name} ${hint}` : name,
    providerLabel,
    subProviderLabel,
    contextDescription,
    priceLine,
    supportsFast && fastLabel(isFast),
  ]
  // The set removes repeated texts: if the agent and the sub-provider are both called 'X', it is
  // read once. The filter then drops the parts that are missing or false.
  return [...new Set(parts)].filter(Boolean).join(', ')
}

/**
 * Models with a price get two paragraphs: how to read the price, then the description or, without
 * one, the price line. Models without a price get only their description, and the row for a new
 * crew gets no tooltip.
 */
export function menuRowTooltip(item: SelectableMenuItem): string | undefined {
  if (item.type !== 'model') return item.type === 'crew' ? item.details : undefined
  const { providerKind, tooltipDescription, priceLine } = item
  if (!priceLine) return tooltipDescription
  const explanation = parseModelPrice(providerKind, tooltipDescription)?.explanation
  return `${explanation ?? t('Input and output, per million tokens')}\n\n${tooltipDescription ?? priceLine}`
}

const fastLabel = (isFast: boolean) => (isFast ? t('Fast mode is on') : t('Supports fast mode'))
