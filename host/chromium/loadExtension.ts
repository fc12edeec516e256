import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { PipeClient } from './pipeClient.ts'

/** Allows extensions to be loaded through the debugging pipe. */
export const TAKES_EXTENSIONS = '--enable-unsafe-extension-debugging'

/** Our own small browser extension, for what extensions can do, but the debugging protocol can't. */
export type Extension = PipeClient & { id: string; run<Result>(expression: string): Promise<Result> }

type Attach = (targetId: string) => Promise<string>
type TargetInfo = { targetId: string; type: string; url: string }

const TRIES = 100

/**
 * Loads an extension, and stays attached to its worker, which keeps it alive. The worker gets only events for
 * which `script` adds a listener.
 */
export async function loadExtension(
  engine: PipeClient,
  {
    folder,
    script = '',
    ...manifest
  }: { folder: string; script?: string; permissions?: string[]; commands?: object },
  attach: Attach = async (targetId) =>
    (await engine.send<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true }))
      .sessionId,
): Promise<Extension> {
  await mkdir(folder, { recursive: true })
  const about = {
    manifest_version: 3,
    name: 'Quorvane',
    version: '1',
    background: { service_worker: 'worker.js' },
    ...manifest,
  }
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(about))
  await writeFile(join(folder, 'worker.js'), script)
  const { id } = await engine.send<{ id: string }>('Extensions.loadUnpacked', { path: folder })
  const session = await attach(await findWorker(engine, id))
  const send: PipeClient['send'] = (method, params) => engine.send(method, params, session)
  // Continue the worker. If the browser pauses new pages until we continue them, it also pauses new workers.
  await send('Runtime.runIfWaitingForDebugger')
  await untilActive(send)
  return {
    id,
    send,
    on: (event, listener) => engine.on(event, listener, session),
    async run<Result>(expression: string) {
      type Answer = { result: { value: Result }; exceptionDetails?: { exception?: { description?: string } } }
      const options = { expression, awaitPromise: true, returnByValue: true }
      const { result, exceptionDetails } = await send<Answer>('Runtime.evaluate', options)
      if (exceptionDetails)
        throw new Error(exceptionDetails.exception?.description ?? 'The extension failed.')
      return result.value
    },
  }
}

/** Waits until the worker is active. Before that, the browser never answers the worker's calls. */
async function untilActive(send: PipeClient['send']): Promise<void> {
  const expression = "self.registration?.active?.state === 'activated'"
  for (let tries = 0; tries < TRIES; tries += 1) {
    const { result } = await send<{ result: { value?: boolean } }>('Runtime.evaluate', { expression })
    if (result.value) return
    await wait(100)
  }
  throw new Error('The extension did not start.')
}

async function findWorker(engine: PipeClient, extensionId: string): Promise<string> {
  for (let tries = 0; tries < TRIES; tries += 1) {
    // Include workers, which the default filter leaves out.
    const { targetInfos } = await engine.send<{ targetInfos: TargetInfo[] }>('Target.getTargets', {
      filter: [{}],
    })
    const found = targetInfos.find(
      ({ type, url }) => type === 'service_worker' && url.startsWith(`chrome-extension://${extensionId}/`),
    )
    if (found) return found.targetId
    await wait(100)
  }
  throw new Error('The extension did not start.')
}
