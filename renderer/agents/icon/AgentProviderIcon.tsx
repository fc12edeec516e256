import { createElement } from 'react'
import { isGenericAgentKind } from '../../contracts/records/agents/providerKind.ts'
import { useImageAddress } from '../../timeline/media/foreignImages.ts'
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
  const letter = badgeLetter(fallbackLabel || kind)
  if (icon) return <ReportedIcon icon={icon} letter={letter} tone={tone} className={className} />
  if (pending) return <span aria-hidden className={`quorvane-provider-icon ${className}`} />
  return <LetterIcon letter={letter} tone={tone} className={className} />
}

type LetterIconProps = ProviderIconProps & { letter: string }

function LetterIcon({ letter, tone, className }: LetterIconProps) {
  return (
    <ProviderIconFrame tone={tone} className={className}>
      <span className="quorvane-provider-icon__generic" data-letter={letter} />
    </ProviderIconFrame>
  )
}

/** Shows an icon by its address, which may be on another site. If it can't be loaded, shows a letter. */
function ReportedIcon({ icon, letter, tone, className }: LetterIconProps & { icon: string }) {
  const { src, hasFailed } = useImageAddress(icon)
  if (hasFailed) return <LetterIcon letter={letter} tone={tone} className={className} />
  const mask = src ? maskStyle(src) : undefined
  return (
    <ProviderIconFrame tone={tone} mask={mask} className={`quorvane-provider-icon--external ${className}`}>
      {mask && <span className="quorvane-provider-icon__mask" style={mask} />}
    </ProviderIconFrame>
  )
}
