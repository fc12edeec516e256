/** Not a timer: those of a window in the background fire once a second, or once a minute. */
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
