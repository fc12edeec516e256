/*
 * Passes each message to one long-lived session and posts the answer, if any.
 */
import { ClientEngineSession } from './clientEngineSession.ts'
import type { ClientEngineRequest } from './engineProtocol.ts'

const session = new ClientEngineSession()

self.onmessage = ({ data }: MessageEvent<ClientEngineRequest>) => {
  const answer = session.answer(data)
  if (answer) self.postMessage(answer)
}
