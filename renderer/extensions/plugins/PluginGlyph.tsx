import {
  AppWindow,
  GitPullRequest,
  Globe,
  type LucideIcon,
  Mail,
  MousePointerClick,
  Network,
  SlidersHorizontal,
  Smartphone,
  SquareTerminal,
} from 'lucide-react'

const GLYPHS: Readonly<Record<string, { Icon: LucideIcon; color?: string }>> = {
  'app-controls': { Icon: SlidersHorizontal },
  terminal: { Icon: SquareTerminal },
  devices: { Icon: Smartphone },
  'browser-tools': { Icon: Globe },
  'chrome-tools': { Icon: AppWindow, color: '#4285f4' },
  'computer-use': { Icon: MousePointerClick },
  'subagent-delegation': { Icon: Network },
  github: { Icon: GitPullRequest },
  outlook: { Icon: Mail, color: '#0078d4' },
}

/** Shows an icon for a plugin without an image: a symbol of its purpose, or its initials. */
export function PluginGlyph({ pluginId }: { pluginId: string }) {
  // Without the check for an own key, an id such as 'constructor' would find a member of
  // `Object.prototype`, which has no `Icon` to render.
  const glyph = Object.hasOwn(GLYPHS, pluginId) ? GLYPHS[pluginId] : undefined
  if (glyph) return <glyph.Icon className="size-[70%]" style={{ color: glyph.color }} />
  // The font size is relative to the width of the nearest size container, so a parent has to be
  // one for the letters to scale with the icon.
  return (
    <span className="grid size-full place-items-center bg-default-soft text-[42cqw] leading-none font-semibold text-muted uppercase">
      {initialsOf(pluginId)}
    </span>
  )
}

/**
 * Takes the first letters of at most two parts: 'browser-tools' gives 'bt', and 'a.b.c' gives
 * 'ab'. The capitals come from the styling.
 */
export function initialsOf(pluginId: string): string {
  return pluginId
    .split(/[.-]/)
    .slice(0, 2)
    .map((part) => part.charAt(0))
    .join('')
}
