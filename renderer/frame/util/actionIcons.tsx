/*
 * Maps short names to icon components and renders the one that a name selects. The table is the
 * single source for both: its entries pair each name with its component, and the render function
 * searches it from the start. `as const` keeps the names as literal types and the table as a
 * tuple, so its first entry is known to exist.
 */
import Braces from 'lucide-react/icons/braces'
import Bug from 'lucide-react/icons/bug'
import Cog from 'lucide-react/icons/cog'
import Database from 'lucide-react/icons/database'
import FileCode from 'lucide-react/icons/file-code'
import FileText from 'lucide-react/icons/file-text'
import Gauge from 'lucide-react/icons/gauge'
import Globe from 'lucide-react/icons/globe'
import Hammer from 'lucide-react/icons/hammer'
import Package from 'lucide-react/icons/package'
import Play from 'lucide-react/icons/play'
import Rocket from 'lucide-react/icons/rocket'
import Server from 'lucide-react/icons/server'
import Terminal from 'lucide-react/icons/terminal'
import TestTube from 'lucide-react/icons/test-tube'
import Upload from 'lucide-react/icons/upload'
import Wrench from 'lucide-react/icons/wrench'
import Zap from 'lucide-react/icons/zap'

/** The icons that a project's saved command can show. The first is the default. */
export const ACTION_ICONS = [
  { name: 'play', icon: Play },
  { name: 'terminal', icon: Terminal },
  { name: 'rocket', icon: Rocket },
  { name: 'hammer', icon: Hammer },
  { name: 'wrench', icon: Wrench },
  { name: 'cog', icon: Cog },
  { name: 'zap', icon: Zap },
  { name: 'bug', icon: Bug },
  { name: 'test-tube', icon: TestTube },
  { name: 'gauge', icon: Gauge },
  { name: 'package', icon: Package },
  { name: 'upload', icon: Upload },
  { name: 'server', icon: Server },
  { name: 'database', icon: Database },
  { name: 'globe', icon: Globe },
  { name: 'file-code', icon: FileCode },
  { name: 'file-text', icon: FileText },
  { name: 'braces', icon: Braces },
] as const

/**
 * An undefined or unknown name falls back to the first entry, so a name that is no longer in the
 * table still shows the play icon.
 */
export function renderActionIcon(name: string | undefined) {
  // Renamed to `Icon`, because JSX treats a lowercase tag as an HTML element.
  const { icon: Icon } = ACTION_ICONS.find((known) => known.name === name) ?? ACTION_ICONS[0]
  return <Icon size={16} />
}
