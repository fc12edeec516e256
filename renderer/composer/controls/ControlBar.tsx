import { Ellipsis } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { t } from '../../frame/text/t.ts'
import { isCompactBrowserClient } from '../../runtime/clientRuntime.ts'
import type { ComposerControl } from '../types.ts'
import { ComposerControlView } from './ComposerControlView.tsx'
import { isPermissionControl } from './controlFacts.ts'
import { ReturnFocusContext } from './focusPrompt.ts'
import { useWrapLevel } from './useWrapLevel.ts'
import { composerLayoutKey } from './wrapLevel.ts'

/**
 * Extra controls from the parent component. If this is a function, it always gets 0, the wrap level at which
 * all labels are visible. CSS hides labels when space is short, if they have the class
 * `quorvane-composer-label-hideable` and the attribute `data-collapse-tier`.
 */
type HostControls = ReactNode | ((wrapLevel: number) => ReactNode)

export type ControlBarProps = {
  controls: readonly ComposerControl[]
  compact?: boolean
  leadingControls?: HostControls
  afterControls?: HostControls
  /**
   * The toolbar is measured again when this key changes. Include everything that affects the width of the
   * extra controls.
   */
  toolbarLayoutKey?: string
  button: ReactNode
  onReturnFocus: () => void
}

/**
 * The row of controls below the prompt. When it gets narrower, labels are hidden tier by tier. If not even
 * the icons fit, the bar takes two lines: cutting a control off could hide the permissions.
 */
export function ControlBar({
  controls,
  compact,
  leadingControls,
  afterControls,
  onReturnFocus,
  ...props
}: ControlBarProps) {
  const { toolbarRef, rowRef } = useWrapLevel(composerLayoutKey(controls, props.toolbarLayoutKey))
  const overflowing = compact && isCompactBrowserClient() ? controls.filter(isPermissionControl) : []
  const draw = (slot: HostControls) => (
    <ReturnFocusContext value={onReturnFocus}>
      {typeof slot === 'function' ? slot(0) : slot}
    </ReturnFocusContext>
  )

  return (
    <div ref={toolbarRef} data-compact={compact || undefined} className="quorvane-composer-toolbar">
      {leadingControls && <div className="flex shrink-0 items-center gap-0.5">{draw(leadingControls)}</div>}
      <div ref={rowRef} className="quorvane-composer-controls">
        <div className="flex w-max items-center gap-0.5">
          {keyed(controls).map(([key, control]) => {
            const view = <ComposerControlView key={key} control={control} onReturnFocus={onReturnFocus} />
            if (!overflowing.includes(control)) return view
            return (
              <div key={key} className="quorvane-mobile-overflow-source">
                {view}
              </div>
            )
          })}
          {overflowing.length > 0 && <OverflowControls controls={overflowing} />}
        </div>
      </div>
      <div className="quorvane-composer-actions">
        {draw(afterControls)}
        {props.button}
      </div>
    </div>
  )
}

function OverflowControls({ controls }: { controls: readonly ComposerControl[] }) {
  const [isOpen, setIsOpen] = useState(false)
  const label = t('More options')
  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={setIsOpen}
      label={label}
      trigger={
        <IconButton
          label={label}
          tooltip={false}
          className="quorvane-mobile-overflow-trigger"
          onPress={() => setIsOpen(true)}
        >
          <Ellipsis />
        </IconButton>
      }
    >
      <div className="flex flex-col items-start gap-1 p-2">
        {keyed(controls).map(([key, control]) => (
          <ComposerControlView key={key} control={{ ...control, tier: undefined, hideLabelOnWrap: false }} />
        ))}
      </div>
    </ResponsiveMenuSurface>
  )
}

/**
 * Uses the control's role as its key, so that an open menu stays open when a control before it appears or
 * disappears.
 */
function keyed(controls: readonly ComposerControl[]): [string, ComposerControl][] {
  const roles = controls.map((control) => `${control.kind} ${'iconKind' in control ? control.iconKind : ''}`)
  return controls.map((control, index) => {
    const earlier = roles.slice(0, index).filter((role) => role === roles[index])
    return [`${roles[index]} ${earlier.length}`, control]
  })
}
