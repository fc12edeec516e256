import type { HostSocketFrame, HostSocketFrameOf } from '../../contracts/wire/frames.ts'
import {
  connectionResumePoint,
  connectionSequence,
  setConnectionResumePoint,
} from '../../runtime/connections/connectionSequences.ts'
import { deliverAgentVisionFrame } from '../../runtime/sockets/agentVision.ts'
import { takeBrowserMirrorFrame } from '../browserTabs/useBrowserMirrorStore.ts'
import { remoteServers } from '../servers/state.ts'
import { takeHostEvent } from './hostEvents.ts'
import { ports } from './ports.ts'
import { resyncConnection } from './resyncConnection.ts'

export interface HostFrameSource {
  connectionKey: string
  /** The host was told after which event this socket goes on. */
  isResuming: boolean
  acceptPong: (id: string | undefined) => void
  /** An event is missing: the socket must be replaced. */
  noteLostEvents: () => void
}

/** Takes the frames of one socket to those who understand them. */
export function createHostFrameHandler(source: HostFrameSource): (frame: HostSocketFrame) => void {
  const { connectionKey, isResuming } = source
  let readySeq = 0
  let epoch: string | undefined
  let isNewEpoch = false

  function takeReady(ready: HostSocketFrameOf<'ready'>): void {
    const known = connectionResumePoint(connectionKey).epoch
    readySeq = ready.seq
    epoch = ready.epoch
    isNewEpoch = known !== undefined && epoch !== known
    if (isNewEpoch && epoch === undefined) {
      // Nobody can say what the numbers that this window knows mean to the host now.
      resyncConnection(connectionKey, { sequence: readySeq, epoch, isNewEpoch })
    } else if (!isResuming) {
      // With 0 the next event would look like a gap. What happened before it is read with the rows.
      setConnectionResumePoint(connectionKey, readySeq, epoch)
      remoteServers.getState().scheduleServerRefresh(connectionKey)
    }
  }

  function takeEvent(frame: HostSocketFrameOf<'event'>): void {
    const known = connectionSequence(connectionKey)
    if (frame.seq > known + 1) return source.noteLostEvents()
    // Applied once already: text would appear twice.
    if (frame.seq <= known) return
    takeHostEvent(connectionKey, frame, { readySeq })
  }

  return (frame) => {
    switch (frame.type) {
      case 'pong':
        return source.acceptPong(frame.id)
      case 'ready':
        return takeReady(frame)
      case 'event':
        return takeEvent(frame)
      case 'resync-required': {
        const wentBack = frame.seq < connectionSequence(connectionKey)
        resyncConnection(connectionKey, { sequence: frame.seq, epoch, isNewEpoch: isNewEpoch || wentBack })
        isNewEpoch = false
        return
      }
      default:
        if (deliverAgentVisionFrame(connectionKey, frame)) return
        if (ports.terminalFeed?.handleMessage(connectionKey, frame)) return
        takeBrowserMirrorFrame(connectionKey, frame)
    }
  }
}
