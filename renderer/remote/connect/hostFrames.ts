import type { HostSocketFrame, HostSocketFrameOf } from '../../contracts/wire/frames.ts'
import { connectionResumePoint, connectionSequence } from '../../runtime/connections/connectionSequences.ts'
import { deliverAgentVisionFrame } from '../../runtime/sockets/agentVision.ts'
import { takeBrowserMirrorFrame } from '../../browser/tabs/useBrowserMirrorStore.ts'
import { takeHostEvent } from './hostEvents.ts'
import { resyncConnection } from './resyncConnection.ts'
import { handleRemoteTerminalServerMessage } from '../../terminal/feed/terminalFeeds.ts'

export interface HostFrameSource {
  connectionKey: string
  /** The host was told after which event this socket goes on. */
  isResuming: boolean
  /** The last socket ended only just now: what agents have to tell since is still news. */
  isShortBreak: boolean
  acceptPong: (id: string | undefined) => void
  /** An event is missing: the socket must be replaced. */
  noteLostEvents: () => void
}

/** Takes the frames of one socket to those who understand them. */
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
    // From 0 on, the next event would look like a gap. What happened before it is read with rows and histories.
    if (areNumbersLost || !isResuming) resync(readySeq)
  }

  function resync(sequence: number): void {
    resyncConnection(connectionKey, { sequence, epoch, isNewEpoch })
    isNewEpoch = false
  }

  function takeEvent(frame: HostSocketFrameOf<'event'>): void {
    const known = connectionSequence(connectionKey)
    if (frame.seq > known + 1) return source.noteLostEvents()
    // Applied once already: text would appear twice.
    if (frame.seq <= known) return
    takeHostEvent(connectionKey, frame, { readySeq, isShortBreak })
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
        takeBrowserMirrorFrame(connectionKey, frame)
    }
  }
}
