const PATIENCE_MS = 5000

type ExtensionMessaging = { sendMessage?: (message: object) => Promise<unknown> }

/**
 * Sends a command to the browser extension that shows this page in its side panel. Resolves with null if
 * there is no extension or it doesn't answer in time.
 */
export async function sendExtensionCommand(cmd: string, args: object = {}): Promise<unknown> {
  const { runtime } = ((globalThis as { chrome?: { runtime?: ExtensionMessaging } }).chrome ?? {}) as {
    runtime?: ExtensionMessaging
  }
  if (typeof runtime?.sendMessage !== 'function') return null
  let timer: ReturnType<typeof setTimeout> | undefined
  const silence = new Promise<null>((resolve) => {
    timer = setTimeout(() => resolve(null), PATIENCE_MS)
  })
  const answer = Promise.resolve(runtime.sendMessage({ cmd, ...args }))
  return Promise.race([answer, silence]).finally(() => clearTimeout(timer))
}
