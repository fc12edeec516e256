/*
 * Renders an enabled tool as a chip or, in the `header` variant, as a small icon button. Both
 * variants take their icon and default title from the descriptor. `ComputerUseChip` fixes the
 * descriptor and adapts the title to where the agent runs.
 */
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { type BuiltinToolDescriptor, COMPUTER_USE_DESCRIPTOR } from '../builtinAgentTools.ts'
import { ChipRemoveButton } from './ChipRemoveButton.tsx'

type Props = {
  descriptor: BuiltinToolDescriptor
  variant?: 'chip' | 'header'
  title?: string
  label?: string
  onRemove?: () => void
}

/** A chip that shows an enabled tool. It looks like an attachment. */
export function BuiltinToolChip({
  descriptor,
  variant = 'chip',
  title = t(descriptor.enabledTitle),
  label,
  onRemove,
}: Props) {
  const Icon = descriptor.icon
  // The header shows only the icon, so `label` and `onRemove` have no effect in this variant.
  if (variant === 'header') {
    return (
      <IconButton label={title} size="sm" tooltipDelay={0} className="quorvane-overlay-header__controls">
        <Icon />
      </IconButton>
    )
  }
  return (
    <div
      role={onRemove ? 'group' : 'img'}
      title={title}
      aria-label={title}
      className="quorvane-attachment-chip quorvane-browser-chip"
    >
      <Icon aria-hidden />
      <span className="quorvane-attachment-chip__name">{label ?? t(descriptor.label)}</span>
      {onRemove && <ChipRemoveButton label={t(descriptor.disableLabel)} onRemove={onRemove} />}
    </div>
  )
}

export function ComputerUseChip({ title, ...props }: Pick<Props, 'variant' | 'title' | 'onRemove'>) {
  // Undefined when not on a remote transport. `BuiltinToolChip` then falls back to the
  // descriptor's title, because default values apply to undefined. A `title` from the caller comes
  // first.
  const elsewhere = isRemoteHttpWebsocketTransport()
    ? t('The agent can see and control the computer it runs on')
    : undefined
  return <BuiltinToolChip {...props} descriptor={COMPUTER_USE_DESCRIPTOR} title={title ?? elsewhere} />
}
