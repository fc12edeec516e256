import type { RunningHost } from '../host/startHost.ts'
import type { StandaloneAttachInfo } from '../renderer/contracts/records/hosts/attach.ts'
import type { LinkServer } from './link/listenForLinks.ts'
import type { System } from './system/createSystem.ts'
import type { Windows } from './windows/openWindows.ts'
import type { DeveloperTools } from './windows/developerTools.ts'
import type { QuickComposer } from './windows/quickComposer.ts'
import type { SavedBounds } from './windows/savedBounds.ts'
import type { SideChats } from './windows/sideChats.ts'
import type { ThreadWindows } from './windows/threadWindows.ts'

/** The parts of the desktop shell, which its functions and procedures use. */
export type Shell = {
  host: RunningHost
  links: LinkServer
  dataDir: string
  /** Set only if the windows belong to a host in another process. */
  attachInfo?: () => Promise<StandaloneAttachInfo>
  relaunch(): void
  system: System
  bounds: SavedBounds
  windows: () => Windows
  threadWindows: ThreadWindows
  sideChats: SideChats
  quickComposer: QuickComposer
  developerTools: DeveloperTools
}
