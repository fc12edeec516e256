/*
 * Runs a spoken conversation with a thread over a peer connection between this window and the
 * host. Starting one ends the previous one, opens the microphone, lets the caller prepare the
 * thread, and then exchanges an offer and an answer with the host. The store holds what the
 * interface shows, while the module keeps the live resources. Each resource registers its own
 * cleanup on the conversation's abort signal, so stopping at any step releases just what exists by
 * then.
 */
import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getLaunchedThread } from '../../state/selectors/records.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'
import { isErrorAlreadyShown } from '../../threads/actions/outcomes/shownErrors.ts'
import { subscribeVoiceEvents } from '../../threads/events/voiceEvents.ts'
import { openMicrophone, showMicrophoneError, stopTracks } from './microphone.ts'

/**
 * Counted from the creation of the peer connection, so the time the user takes to allow the
 * microphone doesn't count, but gathering candidates does.
 */
const CONNECT_LIMIT_MS = 40_000
/**
 * How long an interrupted connection may take to recover before it counts as failed.
 */
const GRACE_MS = 8000
const GATHERING_LIMIT_MS = 8000

type VoiceState = {
  threadId?: string
  /**
   * Id of the thread in which the voice conversation is shown, or of the draft that will become this thread.
   */
  scopeId?: string
  phase: 'idle' | 'connecting' | 'connected'
  muted: boolean
  speakerMuted: boolean
}
const idle: VoiceState = { phase: 'idle', muted: false, speakerMuted: false }
export const useThreadVoiceStore = create<VoiceState>()(() => idle)

export type VoiceStartRequest = {
  threadId: string
  scopeId?: string
  capability: { dataChannel: string }
  /** Called once the microphone is open. May create the thread. */
  prepare?: () => Promise<unknown>
}

type Conversation = {
  /**
   * Aborting this runs the registered cleanups and makes the pending steps of converse give up.
   */
  ended: AbortController
  microphone?: MediaStream
  speaker?: HTMLAudioElement
  /** Asks the host to disconnect. Set once the host was asked to connect. */
  disconnect?: () => Promise<unknown>
}

/**
 * Compared by identity, to recognize callbacks that belong to an earlier conversation.
 */
let current: Conversation | undefined
/**
 * Settles once the host has replied to all requests to disconnect made so far.
 */
let releases: Promise<unknown> = Promise.resolve()

/** Manages the spoken conversation of this window. There is only one at a time. */
export const threadVoiceSession = {
  /** Starts a conversation. Shows errors itself, so callers don't have to handle them. */
  async start(request: VoiceStartRequest): Promise<void> {
    const earlier = stop()
    const conversation: Conversation = (current = { ended: new AbortController() })
    const { threadId, scopeId = threadId } = request
    useThreadVoiceStore.setState({ threadId, scopeId, phase: 'connecting' })
    const end = (error?: unknown) => {
      // Makes end work once per conversation: stop clears the current one, so later calls, and
      // errors from a conversation that was replaced, do nothing.
      if (current !== conversation) return
      void stop()
      if (error !== undefined && !isErrorAlreadyShown(error)) showMicrophoneError(error)
    }
    // Registered before the first wait, so leaving the thread counts from the very start.
    onEnd(conversation, watchView(threadId, end))
    // Lets the host finish disconnecting the earlier conversation first. If yet another start
    // replaces this one meanwhile, converse throws at once and end ignores the error.
    await earlier
    await converse(conversation, request, end).catch(end)
  },
  stop,
  stopScope(id: string): void {
    if (ownsScope(id)) void stop()
  },
  toggleMuted(scope: string): void {
    if (!ownsScope(scope)) return
    // Works before the microphone is open too. The choice stays in the store, and converse applies
    // it once there is a track.
    useThreadVoiceStore.setState(({ muted }) => ({ muted: !muted }))
    applyMutes()
  },
  toggleSpeakerMuted(scope: string): void {
    if (!ownsScope(scope)) return
    useThreadVoiceStore.setState(({ speakerMuted }) => ({ speakerMuted: !speakerMuted }))
    applyMutes()
  },
}

function stop(): Promise<unknown> {
  const conversation = current
  // Cleared before the abort, so that a cleanup or event that calls end finds nothing left to
  // stop.
  current = undefined
  // Replaces the whole state instead of merging, because merging would leave the old threadId and
  // scopeId in place.
  useThreadVoiceStore.setState(idle, true)
  conversation?.ended.abort()
  // allSettled never rejects, so a failed disconnect can't prevent the next start. Including the
  // previous promise keeps requests from several quick stops in the chain.
  return (releases = Promise.allSettled([releases, conversation?.disconnect?.()]).then(() => undefined))
}

function ownsScope(id: string): boolean {
  const { threadId, scopeId } = useThreadVoiceStore.getState()
  // Both ids are undefined while idle, so no scope matches then.
  return id === threadId || id === scopeId
}

function applyMutes(): void {
  const { muted, speakerMuted } = useThreadVoiceStore.getState()
  // A disabled track sends silence but stays open, so unmuting needs no new connection.
  for (const track of current?.microphone?.getAudioTracks() ?? []) track.enabled = !muted
  if (current?.speaker) current.speaker.muted = speakerMuted
}

function onEnd({ ended: { signal } }: Conversation, release: () => void): void {
  // A signal that is already aborted doesn't fire the event again. If the user stops while the
  // browser still asks for permission, the microphone opens afterwards and is released right here.
  if (signal.aborted) release()
  else signal.addEventListener('abort', release)
}

/**
 * Ends the conversation when its thread is no longer visible. If the thread doesn't exist yet, ends it when
 * the view changes.
 */
function watchView(threadId: string, end: () => void): () => void {
  const startView = useAppStore.getState().view
  return useAppStore.subscribe(({ view, threads }, before) => {
    // The store also changes for other reasons, which can't affect whether the thread is visible.
    if (view === before.view && threads === before.threads) return
    const thread = getLaunchedThread(threadId)
    // An existing thread may move between views as long as one of the panes shows it. Without a
    // thread, any new view object ends the conversation.
    if (thread ? !shownPanes(view).includes(thread.id) : view !== startView) end()
  })
}

async function converse(
  conversation: Conversation,
  request: VoiceStartRequest,
  end: (error?: unknown) => void,
): Promise<void> {
  const { signal } = conversation.ended
  signal.throwIfAborted()
  const microphone = (conversation.microphone = await openMicrophone())
  // Registered before the abort check. The other way round, a conversation that ended during the
  // prompt would throw and leave the microphone on.
  onEnd(conversation, () => stopTracks(microphone))
  signal.throwIfAborted()
  applyMutes()
  // Covers a microphone that is unplugged or taken away. The conversation then ends without an
  // error message.
  for (const track of microphone.getTracks()) track.addEventListener('ended', () => end(), { signal })

  await request.prepare?.()
  signal.throwIfAborted()
  // Looked up only now, because prepare may just have created the thread.
  const thread = getLaunchedThread(request.threadId)
  if (!thread) throw new Error(t('voice.unavailable'))
  // The thread's id can differ from the requested one. The scopeId stays, so controls that use the
  // draft's id keep working.
  useThreadVoiceStore.setState({ threadId: thread.id })
  // The new id tells the events of this connection from late ones of an earlier connection to the
  // same thread.
  const connection = { threadId: thread.id, connectionId: crypto.randomUUID() }
  const peer = openPeer(conversation, request.capability.dataChannel, end)
  // Tracks have to be added before the offer is created, or the offer wouldn't include the audio.
  for (const track of microphone.getTracks()) peer.addTrack(track, microphone)
  onEnd(
    conversation,
    subscribeVoiceEvents((message) => {
      if (message.threadId !== thread.id) return
      if (message.type !== 'thread-voice') return end()
      const { connectionId, type, message: text } = message.event
      if (connectionId !== connection.connectionId) return
      if (type === 'closed') end()
      if (type === 'error') end(new Error(text ?? t('voice.connectionFailed')))
    }),
  )

  await peer.setLocalDescription(await peer.createOffer())
  await waitForIceGathering(peer, signal)
  signal.throwIfAborted()
  const offerSdp = peer.localDescription?.sdp
  if (!offerSdp) throw new Error(t('voice.connectionFailed'))
  // Set before the request to connect, so that a stop during the request already reaches the host.
  conversation.disconnect = () => callHost('disconnectThreadVoice', connection)
  const { answerSdp } = await callHost('connectThreadVoice', {
    ...connection,
    offerSdp,
    config: thread.config,
  })
  // The conversation ended while the host was connecting. The host was already asked to disconnect, but
  // perhaps before there was a connection, so ask again.
  if (signal.aborted) return ignoreFailure(conversation.disconnect())
  await peer.setRemoteDescription({ type: 'answer', sdp: answerSdp })
}

function openPeer(
  conversation: Conversation,
  dataChannel: string,
  end: (error?: unknown) => void,
): RTCPeerConnection {
  const { signal } = conversation.ended
  const peer = new RTCPeerConnection()
  const speaker = (conversation.speaker = Object.assign(new Audio(), { autoplay: true }))
  const fail = () => end(new Error(t('voice.connectionFailed')))
  // One timer serves two purposes: first the limit for connecting, later the grace period after an
  // interruption.
  let timer = setTimeout(() => end(new Error(t('voice.connectionTimeout'))), CONNECT_LIMIT_MS)
  onEnd(conversation, () => {
    clearTimeout(timer)
    peer.close()
    speaker.pause()
    speaker.srcObject = null
  })
  applyMutes()

  // Created before the offer, so that the offer includes the channel.
  const channel = peer.createDataChannel(dataChannel)
  channel.addEventListener('close', () => end(), { signal })
  channel.addEventListener('error', fail, { signal })
  const play = ({ streams, track }: RTCTrackEvent) => {
    // A track may arrive without a stream, so it gets one of its own.
    speaker.srcObject = streams[0] ?? new MediaStream([track])
    speaker.play().catch(end)
  }
  const follow = () => {
    const state = peer.connectionState
    if (state === 'failed' || state === 'closed') return fail()
    // An interruption can heal by itself. If the connection is back after 5 seconds, the timer of
    // 8 seconds is cleared here and the conversation goes on.
    if (state === 'connected' || state === 'disconnected') clearTimeout(timer)
    if (state === 'connected') useThreadVoiceStore.setState({ phase: 'connected' })
    if (state === 'disconnected') timer = setTimeout(fail, GRACE_MS)
  }
  peer.addEventListener('track', play, { signal })
  peer.addEventListener('connectionstatechange', follow, { signal })
  return peer
}

/** Waits for all ICE candidates, because the offer is sent to the host as a whole. */
function waitForIceGathering(peer: RTCPeerConnection, ended: AbortSignal): Promise<void> {
  const signal = AbortSignal.any([ended, AbortSignal.timeout(GATHERING_LIMIT_MS)])
  return new Promise((resolve, reject) => {
    const check = () => {
      // Both causes abort the combined signal, so the conversation's own signal decides which
      // message fits.
      if (signal.aborted) reject(new Error(t(ended.aborted ? 'voice.cancelled' : 'voice.connectionTimeout')))
      else if (peer.iceGatheringState === 'complete') resolve()
    }
    peer.addEventListener('icegatheringstatechange', check, { signal })
    signal.addEventListener('abort', check)
    // Gathering may already be complete, or the signal aborted, in which case no further event
    // would come.
    check()
  })
}
