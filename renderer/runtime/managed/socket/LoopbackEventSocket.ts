import { SOCKET_QUERY } from '../../../contracts/wire/names.ts'
import { RemoteHostClient } from '../../client/remoteHostClient.ts'
import { buildHostEventSocketUrl } from '../../connections/hostFlags.ts'
import type { HostMessageSender } from '../../connections/threadInterestWire.ts'
import type { SocketHandle } from '../../sockets/directSocket.ts'
import type { SocketLivenessSupervisor } from '../../sockets/socketLivenessSupervisor.ts'
import { ItemInterestTracker } from './ItemInterestTracker.ts'
import { LoopbackFrameReader, type FrameSourceOptions } from './LoopbackFrameReader.ts'
import { routeSocketFrame, type SocketFramePorts } from './routeSocketFrame.ts'

export interface LoopbackEventSocketDeps extends FrameSourceOptions, Omit<SocketFramePorts, 'onPong'> {
  endpoint: string
  declaresBoundedCatalogChanges?: (endpoint: string) => boolean
  /** The watched threads, newest first. */
  readItemInterests?: () => readonly string[]
  subscribeItemInterests?: (listener: () => void) => () => void
  onItemInterestsTruncated?: (droppedCount: number) => void
  /** Receives the threads whose events the host sends now, or undefined without a socket. */
  onItemInterestsApplied?: (threadIds: readonly string[] | undefined) => void
  onTerminalReady?: (send: HostMessageSender) => void
  onTerminalLost?: () => void
  /**
   * Called when the socket has opened or closed. Without an open socket, events are missed, so everything
   * that is watched has to be read again.
   */
  onActiveChanged: (isActive: boolean) => void
}

interface SocketOwner {
  liveness: SocketLivenessSupervisor
  /** The socket closed without being dropped by this window. */
  onClosed: (close: { code: number; reason: string }) => void
  onFrameDecoded: () => void
  /** The socket was dropped because decoding its frames failed or the page couldn't keep up with them. */
  onFramesLost: () => void
}

interface CurrentSocket {
  readonly handle: SocketHandle
  readonly declaresCatalogChanges: boolean
  readonly settleOpen: (hasOpened: boolean) => void
  isOpen: boolean
  sentInterests: readonly string[]
}

/**
 * The event socket to the window's own back end. It never resumes a stream of events: after each reconnect,
 * everything that is watched is read again.
 */
export class LoopbackEventSocket {
  readonly #deps: LoopbackEventSocketDeps
  readonly #owner: SocketOwner
  readonly #reader: LoopbackFrameReader
  readonly #interests = new ItemInterestTracker()
  readonly #stopWatchingInterests: (() => void) | undefined
  #current: CurrentSocket | undefined
  #droppedCount = 0

  constructor(deps: LoopbackEventSocketDeps, owner: SocketOwner) {
    const framePorts: SocketFramePorts = { ...deps, onPong: (id) => owner.liveness.acceptPong(id) }
    this.#deps = deps
    this.#owner = owner
    this.#reader = new LoopbackFrameReader(deps, {
      onActivity: () => owner.liveness.noteActivity(),
      onFrame: (frame) => {
        owner.onFrameDecoded()
        routeSocketFrame(frame, framePorts)
      },
      onLost: () => {
        this.drop()
        owner.onFramesLost()
      },
    })
    this.#stopWatchingInterests = deps.subscribeItemInterests?.(() => this.#sendInterests())
  }

  get isOpen(): boolean {
    return this.#current?.isOpen === true
  }

  get boundedCatalogChangesDeclared(): boolean {
    return this.isOpen && this.#current?.declaresCatalogChanges === true
  }

  /** Opens the socket. Resolves with false if it closes before that. */
  open(ticket: string): Promise<boolean> {
    const { endpoint, declaresBoundedCatalogChanges } = this.#deps
    const declaresCatalogChanges = declaresBoundedCatalogChanges?.(endpoint) ?? false
    const sentInterests = this.#selectInterests()
    const address = new RemoteHostClient(endpoint).websocketUrl(ticket, null, {
      threadItemInterests: sentInterests,
    })
    const url = new URL(buildHostEventSocketUrl(address, { boundedCatalogChanges: declaresCatalogChanges }))
    url.searchParams.set(SOCKET_QUERY.desktopInternal, '1')
    const handle = this.#reader.open(url.href)
    return new Promise((settleOpen) => {
      const socket = { handle, declaresCatalogChanges, settleOpen, sentInterests, isOpen: false }
      this.#current = socket
      this.#owner.liveness.beginConnect(handle)
      handle.onopen = () => this.#handleOpen(socket)
      handle.onclose = (close) => {
        this.drop()
        this.#owner.onClosed(close)
      }
    })
  }

  dispose(): void {
    this.#stopWatchingInterests?.()
    this.drop()
    this.#reader.dispose()
  }

  #handleOpen(socket: CurrentSocket): void {
    socket.isOpen = true
    this.#owner.liveness.markOpen()
    this.#deps.onActiveChanged(true)
    this.#deps.onTerminalReady?.((message) => this.#send(socket, message))
    this.#sendInterests()
    socket.settleOpen(true)
  }

  /** Closes the socket without calling `onClosed`. Returns false if there was none. */
  drop(): boolean {
    const socket = this.#current
    if (!socket) return false
    const { handle } = socket
    this.#current = undefined
    handle.onopen = handle.onmessage = handle.onclose = null
    handle.close()
    this.#reader.clear()
    this.#interests.reset()
    this.#deps.onItemInterestsApplied?.(undefined)
    this.#reportDropped(0)
    this.#owner.liveness.endSocket()
    socket.settleOpen(false)
    this.#deps.onTerminalLost?.()
    if (socket.isOpen) this.#deps.onActiveChanged(false)
    return true
  }

  #send(socket: CurrentSocket, message: Parameters<HostMessageSender>[0]): boolean {
    if (socket !== this.#current) return false
    try {
      socket.handle.send(JSON.stringify(message))
      return true
    } catch {
      return false
    }
  }

  #sendInterests(): void {
    const socket = this.#current
    if (!socket?.isOpen) return
    const threadIds = this.#selectInterests()
    const sent = new Set(socket.sentInterests)
    const isKnown = threadIds.length === sent.size && threadIds.every((id) => sent.has(id))
    // If sending fails, keep `sentInterests`, so that the list of watched threads is sent again after the
    // next change.
    if (!isKnown && !this.#send(socket, { type: 'thread-item-interests', threadIds })) return
    socket.sentInterests = threadIds
    this.#deps.onItemInterestsApplied?.(threadIds)
  }

  #selectInterests(): string[] {
    const watched = this.#deps.readItemInterests?.() ?? []
    const { threadIds, droppedCount, restoredThreadIds } = this.#interests.select(watched)
    this.#reportDropped(droppedCount)
    if (this.isOpen && restoredThreadIds.length > 0) this.#deps.requestRebuild(new Set(restoredThreadIds))
    return threadIds
  }

  #reportDropped(count: number): void {
    if (count === this.#droppedCount) return
    this.#droppedCount = count
    this.#deps.onItemInterestsTruncated?.(count)
  }
}
