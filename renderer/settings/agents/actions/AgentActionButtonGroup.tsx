/*
 * Turns a list of actions into the smallest control that fits it, unless a pending text takes its
 * place. The only state is the position of the menu: pressing the button sets it, and closing the
 * menu clears it. The menu reports its choice as an id, which is then looked up in the actions of
 * the latest render.
 */
import { ChevronDown } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Button, type ButtonProps } from '../../../frame/controls/Button.tsx'
import type { MenuPosition } from '../../../frame/controls/menu/contextMenuEntry.ts'
import { ResponsiveContextMenu } from '../../../frame/controls/menu/ResponsiveContextMenu.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'

export type AgentAction = { id: string; label: string; run: () => void }

type Props = Pick<ButtonProps, 'variant'> & {
  /**
   * The ids must be unique, because a menu choice runs the first action whose id matches.
   */
  actions: readonly AgentAction[]
  icon: ReactNode
  /** The label of the button that opens the menu. A single action uses its own label instead. */
  label: string
  menuLabel?: string
  /** While set, this text replaces the button. */
  pendingLabel?: string | undefined
  isDisabled: boolean
}

/** Renders nothing, a plain button or a button with a menu, depending on the number of actions. */
export function AgentActionButtonGroup({
  actions,
  icon,
  label,
  menuLabel = label,
  pendingLabel,
  isDisabled,
  variant = 'secondary',
}: Props) {
  const [position, setPosition] = useState<MenuPosition>()
  const [first] = actions
  // Comes before the check for an empty list, so the note stays visible even if no action is
  // offered while one runs.
  if (pendingLabel) return <PendingNote text={pendingLabel} />
  if (!first) return null
  const hasMenu = actions.length > 1
  return (
    <>
      <Button
        size="sm"
        variant={variant}
        isDisabled={isDisabled}
        aria-haspopup={hasMenu ? 'menu' : undefined}
        onPress={({ target }) => {
          const { left, bottom } = target.getBoundingClientRect()
          // The menu opens 4 pixels below the button's left edge: a bottom of 100 gives a `y` of
          // 104.
          if (hasMenu) setPosition({ x: left, y: bottom + 4 })
          else first.run()
        }}
      >
        {icon}
        {hasMenu ? label : first.label}
        {hasMenu && <ChevronDown aria-hidden />}
      </Button>
      {hasMenu && (
        <ResponsiveContextMenu
          position={position}
          label={menuLabel}
          items={actions.map(({ id, label }) => ({ id, label }))}
          onAction={(chosen) => actions.find(({ id }) => id === chosen)?.run()}
          onClose={() => setPosition(undefined)}
        />
      )}
    </>
  )
}

/**
 * The `status` role lets screen readers announce the text, while the loader is hidden from them.
 */
export function PendingNote({ text }: { text: string }) {
  return (
    <span role="status" className="flex h-control items-center gap-1.5 text-xs text-muted">
      <span aria-hidden className="flex">
        <PixelLoader size="xs" />
      </span>
      {text}
    </span>
  )
}
