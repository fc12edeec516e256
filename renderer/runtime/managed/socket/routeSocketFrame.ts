import type { DesktopFrame } from '../../../contracts/wire/desktopFrames.ts'
import type { EventSpace } from '../../../contracts/wire/frames.ts'
import { markOmittedRuntimeThreads } from '../../omittedRuntimeThreads.ts'

export type ManagedHostEvent = Extract<DesktopFrame, { kind: 'event' }>['event']

export interface SocketFramePorts {
  dispatch: (event: ManagedHostEvent, sequence: number | undefined, space: EventSpace) => void
  /**
   * Called when events were missed, with the ids of the affected threads. Without ids, all watched threads
   * are affected.
   */
  requestRebuild: (threadIds?: ReadonlySet<string>) => void
  /** Receives the frames with terminal output, and those with what an agent sees on its screen. */
  onServerFrame?: (frame: { type: string }) => void
  onPong: (id: string | undefined) => void
  onResyncRequired?: () => void
  /** Called when the host has started to send events, with the number of its last one. */
  onReady?: (position: { seq?: number; epoch?: string }) => void
}

export function routeSocketFrame(frame: DesktopFrame, ports: SocketFramePorts): void {
  switch (frame.kind) {
    case 'event': {
      const event = markOmittedRuntimeThreads(frame.event, frame.omittedRuntimeThreadIds)
      return ports.dispatch(event, frame.seq, frame.space)
    }
    case 'terminal':
    case 'agent-vision':
      return ports.onServerFrame?.(frame.frame)
    case 'pong':
      return ports.onPong(frame.id)
    case 'resync-required':
      ports.requestRebuild()
      return ports.onResyncRequired?.()
    case 'ready':
      return ports.onReady?.(frame)
    case 'invalid':
  }
}
