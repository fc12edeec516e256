import { createElement } from 'react'
import { isGenericAgentKind } from '../../contracts/records/agents/providerKind.ts'
import { badgeLetter, genericAgentBadgeText } from './badgeLetter.ts'
import { maskStyle, ProviderIconFrame } from './ProviderIconFrame.tsx'
import { getProviderIconComponent, type ProviderIconProps } from './providerIconRegistry.ts'

type Props = ProviderIconProps & {
  kind: string
  /** The URL of the icon that the host reports for the agent. Ignored if the app has an icon for it. */
  icon?: string
  /**
   * Set while the agent's status is loading. Keeps the space empty, instead of showing a letter for a moment.
   */
  pending?: boolean
  fallbackLabel?: string
}

/**
 * The icon of an agent, 16 px wide unless `className` says otherwise. Hidden from screen readers, so show the
 * name next to it.
 */
export function AgentProviderIcon({
  kind,
  tone = 'inactive',
  icon,
  pending,
  fallbackLabel,
  className = '',
}: Props) {
  const registered = getProviderIconComponent(kind)
  if (registered) {
    const glyph = createElement(registered, { tone, className })
    if (!isGenericAgentKind(kind)) return glyph
    return (
      <span aria-hidden className="relative inline-flex shrink-0">
        {glyph}
        <span
          className="quorvane-provider-icon__badge"
          data-letter={badgeLetter(genericAgentBadgeText(kind, fallbackLabel))}
        />
      </span>
    )
  }
  if (icon) {
    const mask = maskStyle(icon)
    return (
      <ProviderIconFrame tone={tone} mask={mask} className={`quorvane-provider-icon--external ${className}`}>
        <span className="quorvane-provider-icon__mask" style={mask} />
      </ProviderIconFrame>
    )
  }
  if (pending) return <span aria-hidden className={`quorvane-provider-icon ${className}`} />
  return (
    <ProviderIconFrame tone={tone} className={className}>
      <span className="quorvane-provider-icon__generic" data-letter={badgeLetter(fallbackLabel || kind)} />
    </ProviderIconFrame>
  )
}
