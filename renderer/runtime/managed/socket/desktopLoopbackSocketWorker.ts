/*
 * Runs one relay inside the worker, handing it the page's messages and posting its reports back to
 * the page.
 */
import { openDirectSocket } from '../../sockets/directSocket.ts'
import { LoopbackSocketRelay } from './LoopbackSocketRelay.ts'
import type { LoopbackWorkerMessage, LoopbackWorkerRequest } from './workerProtocol.ts'

const relay = new LoopbackSocketRelay(openDirectSocket, (report) => self.postMessage(report))

self.onmessage = ({ data }: MessageEvent<LoopbackWorkerMessage<LoopbackWorkerRequest>>) => relay.take(data)
