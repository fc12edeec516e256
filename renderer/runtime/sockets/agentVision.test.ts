/*
 * Runs the watch registry against fake host senders that record each message, following one watch
 * through its whole life. Two views of one thread share a watch, the socket is replaced, a frame
 * is delivered, and both views stop. A third view with the same thread id but another owner must
 * stay apart from them throughout.
 */
import { expect, it } from 'vitest'
import type { AgentVisionFrame, HostSocketClientMessage } from '../../contracts/wire/frames.ts'
import { deliverAgentVisionFrame, setAgentVisionSender, watchAgentVision } from './agentVision.ts'

function connect(ownerId: string | undefined) {
  const sent: HostSocketClientMessage[] = []
  setAgentVisionSender(ownerId, (message) => sent.push(message) > 0)
  return sent
}

const frame = (watchId: string) =>
  ({
    type: 'agent-vision-frame',
    watchId,
    source: 'browser',
    toolName: 'click',
    status: 'running',
  }) satisfies AgentVisionFrame

it('shares one subscription between the views of a thread, and renews it on the next socket', () => {
  const firstSocket = connect('desk')
  const seen: string[] = []
  const stopPanel = watchAgentVision('desk', 't1', () => seen.push('panel'))
  const stopWindow = watchAgentVision('desk', 't1', () => seen.push('window'))
  const stopOther = watchAgentVision(undefined, 't1', () => seen.push('own back end'))
  expect(firstSocket).toMatchObject([{ type: 'agent-vision-watch', version: 1, threadId: 't1' }])

  setAgentVisionSender('desk', undefined)
  const socket = connect('desk')
  // The second socket gets the same message, including the `watchId`, because the watch outlives
  // its sender and is declared again when one is set.
  expect(socket).toEqual(firstSocket)
  const watchId = (socket[0] as { watchId: string }).watchId
  expect(deliverAgentVisionFrame('desk', frame(watchId))).toBe(true)
  expect(deliverAgentVisionFrame(undefined, frame(watchId))).toBe(false)
  expect(seen).toEqual(['panel', 'window'])

  stopPanel()
  // A repeated stop must not count as the other view leaving.
  stopPanel()
  expect(socket).toHaveLength(1)
  stopWindow()
  stopWindow()
  expect(socket.slice(1)).toEqual([{ type: 'agent-vision-unwatch', watchId }])
  stopOther()
})
