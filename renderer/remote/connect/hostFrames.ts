import type { HostSocketFrame, HostSocketFrameOf } from '../../contracts/wire/frames.ts'
import { connectionResumePoint, connectionSequence } from '../../runtime/connections/connectionSequences.ts'
import { deliverAgentVisionFrame } from '../../runtime/sockets/agentVision.ts'
import { handleMirrorFrame } from '../../browser/tabs/useBrowserMirrorStore.ts'
import { handleHostEvent } from './hostEvents.ts'
import { resyncConnection } from './resyncConnection.ts'
import { handleRemoteTerminalServerMessage } from '../../terminal/feed/terminalFeeds.ts'

export interface HostFrameSource {
  connectionKey: string
  /** Whether the socket was opened to resume after a certain event. */
  isResuming: boolean
  /** Whether the last socket ended recently, so that notifications about missed events are still relevant. */
  isShortBreak: boolean
  acceptPong: (id: string | undefined) => void
  /** Called when an event is missing. Replaces the socket, to receive the event again. */
  noteLostEvents: () => void
}

/** Returns a handler that passes each frame of a socket to the module responsible for it. */
export function createHostFrameHandler(source: HostFrameSource): (frame: HostSocketFrame) => void {
  const { connectionKey, isResuming, isShortBreak } = source
  let readySeq = 0
  let epoch: string | undefined
  let isNewEpoch = false

  function takeReady(ready: HostSocketFrameOf<'ready'>): void {
    const known = connectionResumePoint(connectionKey).epoch
    readySeq = ready.seq
    epoch = ready.epoch
    isNewEpoch = known !== undefined && epoch !== known
    const areNumbersLost = isNewEpoch && epoch === undefined
    // Start counting at the host's current sequence, or the next event would look like a gap. Earlier events
    // are covered by reading the lists and histories again.
    if (areNumbersLost || !isResuming) resync(readySeq)
  }

  function resync(sequence: number): void {
    resyncConnection(connectionKey, { sequence, epoch, isNewEpoch })
    isNewEpoch = false
  }

  function takeEvent(frame: HostSocketFrameOf<'event'>): void {
    const known = connectionSequence(connectionKey)
    if (frame.seq > known + 1) return source.noteLostEvents()
    // The event was already applied. Applying it again would duplicate text.
    if (frame.seq <= known) return
    handleHostEvent(connectionKey, frame, { readySeq, isShortBreak })
  }

  return (frame) => {
    switch (frame.type) {
      case 'pong':
        return source.acceptPong(frame.id)
      case 'ready':
        return takeReady(frame)
      case 'event':
        return takeEvent(frame)
      case 'resync-required':
        isNewEpoch ||= frame.seq < connectionSequence(connectionKey)
        return resync(frame.seq)
      default:
        if (deliverAgentVisionFrame(connectionKey, frame)) return
        if (handleRemoteTerminalServerMessage(connectionKey, frame)) return
        handleMirrorFrame(connectionKey, frame)
    }
  }
}
