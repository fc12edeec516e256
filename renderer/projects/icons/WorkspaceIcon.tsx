/*
 * Maps icon ids to Lucide components and renders the chosen one, with the briefcase for a missing
 * or unknown id.
 */
import {
  Briefcase,
  Building,
  Code,
  Gamepad2,
  Globe,
  GraduationCap,
  Heart,
  Lightbulb,
  type LucideIcon,
  Music,
  Palette,
  Rocket,
  Sprout,
} from 'lucide-react'

export const WORKSPACE_ICONS: Readonly<Record<string, LucideIcon>> = {
  briefcase: Briefcase,
  rocket: Rocket,
  palette: Palette,
  code: Code,
  building: Building,
  graduation: GraduationCap,
  heart: Heart,
  sprout: Sprout,
  globe: Globe,
  lightbulb: Lightbulb,
  music: Music,
  gamepad: Gamepad2,
}

export function WorkspaceIcon({
  icon = '',
  className = 'size-4',
}: {
  icon?: string | undefined
  className?: string
}) {
  // A plain object inherits keys such as "toString", so without the own-key check that id would
  // yield a function that isn't an icon.
  const Icon = Object.hasOwn(WORKSPACE_ICONS, icon) ? WORKSPACE_ICONS[icon]! : Briefcase
  return <Icon aria-hidden className={className} />
}
