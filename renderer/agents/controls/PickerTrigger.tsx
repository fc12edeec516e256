/*
 * Draws the button for a picker and works out its visible text, its accessible name and its
 * tooltip from the same `text` and `detail`. The appearance picks the classes and default variant,
 * and decides whether icon, detail and arrow are drawn. On mobile a press calls `onOpen`;
 * elsewhere the button has no press handler of its own and relies on the surrounding surface.
 */
import { ChevronDown } from 'lucide-react'
import { type ReactNode, type Ref } from 'react'
import { Button, type ButtonProps } from '../../frame/controls/Button.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'

export type TriggerAppearance = 'composer' | 'field' | 'label'

/** How a control hides its label when the composer's bar gets too narrow. */
export type CollapsibleLabelProps = {
  /**
   * Switches collapsing on. Without it, the other two fields have no effect.
   */
  hideLabelOnWrap?: boolean
  forceHideLabel?: boolean
  collapseTier?: number
}

type Props = {
  ref?: Ref<HTMLButtonElement>
  appearance: TriggerAppearance
  /** The name of the control. */
  label: string
  /** The current value. */
  text: string
  detail?: string
  icon?: ReactNode
  iconOnly?: boolean
  tooltip?: string
  variant?: ButtonProps['variant']
  className?: string
  collapse?: CollapsibleLabelProps
  isDisabled?: boolean
  /** Called where the picker is a sheet, for instance on phones. Elsewhere, its popover opens by itself. */
  onOpen: () => void
}

/** The button that opens a picker. Must be inside a `ResponsiveMenuSurface`. */
export function PickerTrigger({ ref, ...props }: Props) {
  const { appearance, text, detail, iconOnly, className = '', collapse = {} } = props
  const { mobile } = useResponsiveMenuMode()
  const isLabel = appearance === 'label'
  // The spoken value. It includes `detail` even for the `label` appearance, which doesn't draw it.
  const value = [text, detail].filter(Boolean).join(' ')
  const hideable = collapse.hideLabelOnWrap
    ? `quorvane-composer-label-hideable ${collapse.forceHideLabel ? 'is-hidden' : ''}`
    : ''
  // Left undefined when the label can't collapse, so React omits the `data-collapse-tier`
  // attribute.
  const tier = collapse.hideLabelOnWrap ? collapse.collapseTier : undefined

  // The accessible name is built as "Effort: high", but a value equal to the label is said just
  // once.
  const button = (
    <Button
      ref={ref}
      variant={props.variant ?? (appearance === 'field' ? 'secondary' : 'ghost')}
      isIconOnly={iconOnly}
      aria-label={value === props.label ? value : `${props.label}: ${value}`}
      aria-haspopup="dialog"
      isDisabled={props.isDisabled}
      className={`${iconOnly ? '' : looks[appearance]} ${className}`}
      onPress={mobile ? props.onOpen : undefined}
    >
      {!isLabel && props.icon}
      <span
        hidden={iconOnly}
        data-collapse-tier={tier}
        className={`min-w-0 truncate text-start ${appearance === 'field' ? 'flex-1' : ''} ${hideable}`}
      >
        {text}
        {detail && !isLabel && <span className="text-xs text-muted"> {detail}</span>}
      </span>
      {!isLabel && !iconOnly && (
        <ChevronDown
          aria-hidden
          data-collapse-tier={tier}
          className={`size-3.5 shrink-0 ${props.variant === 'primary' ? '' : 'text-muted'} ${hideable}`}
        />
      )}
    </Button>
  )
  // An explicit tooltip wins, and an empty one suppresses the tooltip, since `??` only replaces
  // null and undefined. Otherwise there is one only where the text may be hidden. On mobile none
  // is shown.
  const tooltip =
    props.tooltip ?? ((collapse.hideLabelOnWrap || iconOnly) && [text, detail].filter(Boolean).join(' · '))
  return tooltip && !mobile ? <Tooltip content={tooltip}>{button}</Tooltip> : button
}

/**
 * Not applied to icon-only buttons, which would otherwise get padding and widths meant for text.
 */
const looks: Record<TriggerAppearance, string> = {
  composer: 'quorvane-composer-menu max-w-64 gap-1.5 px-2 font-normal',
  field: 'w-full min-w-0 justify-start gap-1.5 px-2 font-normal',
  label: 'h-auto max-w-full min-w-0 px-1 py-0.5 text-xs font-normal text-muted hover:text-foreground',
}
