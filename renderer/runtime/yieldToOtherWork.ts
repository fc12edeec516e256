/**
 * Resolves in a new task. Uses a message channel because browsers delay the timers of background windows by a
 * second or more.
 */
export function yieldToOtherWork(): Promise<void> {
  const { port1, port2 } = new MessageChannel()
  return new Promise((resolve) => {
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}
