/*
 * Runs the voice session with real peer connections in the browser, while the microphone and the
 * calls to the host are replaced. The recorded calls show which connection was opened and how
 * often the host was asked to disconnect. The session lives in module state, so each test has to
 * stop it before the next one starts.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { intakeSupervisorEvent } from '../../threads/events/intakeSupervisorEvent.ts'
import { threadVoiceSession, useThreadVoiceStore } from './threadVoiceSession.ts'

// Replaces only callHost and keeps the rest of the module.
vi.mock('../../runtime/bridge.ts', async (original) => ({ ...(await original<object>()), callHost: vi.fn() }))

afterEach(async () => {
  await threadVoiceSession.stop()
  vi.restoreAllMocks()
})

const phase = () => useThreadVoiceStore.getState().phase

/** Creates real peer connections on both ends. The host answers once `gate` resolves. */
function stage(gate: Promise<unknown> = Promise.resolve()) {
  // A real but silent audio track, which needs no permission or device.
  const microphone = new AudioContext().createMediaStreamDestination().stream
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(microphone)
  const calls: { name: string; connectionId: string }[] = []
  vi.mocked(callHost).mockImplementation((async (
    name: string,
    payload: { connectionId: string; offerSdp?: string },
  ) => {
    calls.push({ name, connectionId: payload.connectionId })
    // Only the request to connect carries an offer, so a request to disconnect ends here.
    if (!payload.offerSdp) return undefined
    await gate
    const host = new RTCPeerConnection()
    await host.setRemoteDescription({ type: 'offer', sdp: payload.offerSdp })
    await host.setLocalDescription()
    return { answerSdp: host.localDescription?.sdp }
  }) as typeof callHost)
  // The thread is stored before the session starts watching the store, so this change can't end
  // the conversation.
  useAppStore.setState({ threads: [{ id: 'talk', config: { model: 'any' } } as Thread] })
  const started = threadVoiceSession.start({ threadId: 'talk', capability: { dataChannel: 'events' } })
  return { started, calls, track: microphone.getAudioTracks()[0] }
}

it('a voice conversation can be muted before it starts, and ignores the end of an earlier connection', async () => {
  const { started, calls, track } = stage()
  threadVoiceSession.toggleMuted('talk')
  // Another scope must be ignored. If it weren't, this second toggle would undo the first.
  threadVoiceSession.toggleMuted('another')
  await started
  expect(track?.enabled).toBe(false)

  const close = (connectionId?: string) =>
    intakeSupervisorEvent({ type: 'thread-voice', threadId: 'talk', event: { connectionId, type: 'closed' } })
  // An id that doesn't belong to the current connection, so the conversation has to go on.
  close('earlier')
  expect(phase()).not.toBe('idle')
  close(calls[0]?.connectionId)
  expect([phase(), track?.readyState, calls[1]?.name]).toEqual(['idle', 'ended', 'disconnectThreadVoice'])
})

it('a voice conversation ends when the user leaves its thread, even if it is still connecting', async () => {
  let answer = () => {}
  const { started, calls } = stage(new Promise<void>((resolve) => (answer = resolve)))
  // Waits until the request to connect is pending at the gate, so that the view changes in the
  // middle of connecting.
  await expect.poll(() => calls).toHaveLength(1)
  useAppStore.setState({ view: { kind: 'home' } })
  expect(phase()).toBe('idle')
  answer()
  await started
  // The first request to disconnect is sent when the view changes. The second follows the late
  // answer, in case the first arrived before there was a connection.
  expect(calls.map(({ name }) => name)).toEqual([
    'connectThreadVoice',
    'disconnectThreadVoice',
    'disconnectThreadVoice',
  ])
})
