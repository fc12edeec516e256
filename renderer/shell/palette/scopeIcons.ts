/*
 * Gives each palette scope its icon; the record type requires one for every scope, so a new scope
 * needs an entry.
 */
import {
  Command,
  Files,
  LayoutGrid,
  type LucideIcon,
  MessageSquareText,
  MessagesSquare,
  Play,
  Settings,
} from 'lucide-react'
import type { PaletteScope } from './paletteResults.ts'

export const SCOPE_ICONS: Record<PaletteScope, LucideIcon> = {
  all: LayoutGrid,
  threads: MessagesSquare,
  messages: MessageSquareText,
  commands: Command,
  settings: Settings,
  files: Files,
  actions: Play,
}
