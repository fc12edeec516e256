import {
  Bot,
  FolderTree,
  Gauge,
  GitBranch,
  Globe,
  LayoutList,
  type LucideIcon,
  MessagesSquare,
  NotebookPen,
  Plug,
  Smartphone,
  SquareTerminal,
} from 'lucide-react'
import { t } from '../../frame/text/t.ts'
import type { RightPanelTab } from '../../state/panels/panelState.ts'

export const PANEL_TAB_ICONS: Record<RightPanelTab, LucideIcon> = {
  docks: LayoutList,
  subagent: Bot,
  sideChat: MessagesSquare,
  terminal: SquareTerminal,
  files: FolderTree,
  git: GitBranch,
  usage: Gauge,
  notes: NotebookPen,
  devices: Smartphone,
  ports: Plug,
  browser: Globe,
}

export function usePanelTabLabels(): Record<RightPanelTab, string> {
  return {
    docks: t('Thread info'),
    subagent: t('Sub-agent'),
    sideChat: t('Side chat'),
    terminal: t('Terminal'),
    files: t('Files'),
    git: t('Git'),
    usage: t('Usage'),
    notes: t('Notes'),
    devices: t('Devices'),
    ports: t('Ports'),
    browser: t('Browser'),
  }
}
