/*
 * Shows the reactions on a comment as two separate controls: chips with the counts given so far,
 * and a menu for choosing one. Both take the same props and report a click through `onToggle`
 * together with the wanted state, so the caller learns whether to add or to remove. Names that
 * REACTIONS doesn't list are skipped in both, and each control renders nothing when it has nothing
 * to offer.
 */
import { SmilePlus } from 'lucide-react'
import { useState } from 'react'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { ResponsiveMenuSurface } from '../../../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../../../frame/text/t.ts'
import { useCompactLayout } from '../../../../runtime/values/viewport.ts'
import { hasReacted, REACTIONS } from './toggleReaction.ts'
import type { PrReactionsProps } from './usePrReactions.ts'

export function PrReactionChips({
  reactions = [],
  supported,
  disabled,
  pending,
  onToggle,
}: PrReactionsProps) {
  const isCompact = useCompactLayout()
  // Dropping names that REACTIONS lacks is what makes the `!` assertions below hold. HEART with a
  // count of 0 and an unlisted name with a count of 4 both disappear here.
  const given = reactions.filter(({ content, count }) => count > 0 && REACTIONS[content])
  // Without supported reactions, even existing counts stay hidden. The list only works as a switch
  // here and doesn't limit which chips appear.
  if (!supported?.length || given.length === 0) return null
  return (
    <div className="flex flex-wrap gap-1">
      {given.map(({ content, count, viewerReacted }) => (
        <button
          key={content}
          type="button"
          aria-pressed={viewerReacted}
          aria-label={t('{name}: {count}', { name: t(REACTIONS[content]!.name), count })}
          disabled={disabled || pending.has(content)}
          className={`flex items-center gap-1 rounded-full px-2 text-xs tabular-nums outline-focus focus-visible:outline-2 disabled:opacity-60 ${isCompact ? 'h-8' : 'h-6'} ${viewerReacted ? 'bg-accent-soft text-accent-soft-foreground' : 'bg-default text-muted'}`}
          onClick={() => onToggle(content, !viewerReacted)}
        >
          <span aria-hidden>{REACTIONS[content]!.emoji}</span>
          {count}
        </button>
      ))}
    </div>
  )
}

export function PrReactionPicker({
  reactions,
  supported = [],
  disabled,
  pending,
  onToggle,
  className = '',
}: PrReactionsProps & { className?: string }) {
  const [isOpen, setOpen] = useState(false)
  // On mobile the button opens the surface through its own `onPress`. Otherwise it gets no
  // handler, and opening is left to ResponsiveMenuSurface.
  const { mobile } = useResponsiveMenuMode()
  const offered = supported.filter((content) => REACTIONS[content])
  if (offered.length === 0) return null
  function choose(content: string): void {
    // The menu closes at once, without waiting for the outcome of the toggle.
    setOpen(false)
    // Choosing a reaction that the viewer has already given asks for its removal: if HEART has
    // `viewerReacted: true`, this passes `false`.
    onToggle(content, !hasReacted(reactions, content))
  }
  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={setOpen}
      label={t('Add a reaction')}
      placement="bottom end"
      trigger={
        <IconButton
          size="sm"
          label={t('Add a reaction')}
          tooltip={false}
          isDisabled={disabled}
          className={className}
          {...(mobile && { onPress: () => setOpen(true) })}
        >
          <SmilePlus />
        </IconButton>
      }
    >
      <div className={`grid grid-cols-4 gap-1 ${mobile ? 'px-4 pb-4' : 'p-1'}`}>
        {offered.map((content) => {
          const isGiven = hasReacted(reactions, content)
          return (
            <button
              key={content}
              type="button"
              aria-label={t(REACTIONS[content]!.name)}
              aria-pressed={isGiven}
              disabled={pending.has(content)}
              className={`grid place-items-center rounded-md outline-focus hover:bg-default focus-visible:outline-2 ${mobile ? 'h-12 text-xl' : 'size-8 text-base'} ${isGiven ? 'bg-accent-soft' : ''}`}
              onClick={() => choose(content)}
            >
              {REACTIONS[content]!.emoji}
            </button>
          )
        })}
      </div>
    </ResponsiveMenuSurface>
  )
}
