const CHANNEL = 'quorvane-focused-tab'
/**
 * How long to wait for the other tabs. While agents keep the machine busy, a tab may take almost a second to
 * answer.
 */
const PATIENCE_MS = 1500

type Message = 'asked' | 'here'

/**
 * Answers other tabs of this browser that ask whether the user is in this tab. Returns a function that stops
 * this.
 */
export function answerForUser(): () => void {
  const channel = new BroadcastChannel(CHANNEL)
  channel.addEventListener('message', ({ data }: MessageEvent<Message>) => {
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has none
    if (data === 'asked' && document.hasFocus()) channel.postMessage('here' satisfies Message)
  })
  return () => channel.close()
}

/** Whether another tab of this browser has the focus. That tab then decides whether to notify the user. */
export async function isUserInOtherTab(): Promise<boolean> {
  if (document.hasFocus()) return false
  const channel = new BroadcastChannel(CHANNEL)
  try {
    return await new Promise<boolean>((resolve) => {
      channel.addEventListener('message', ({ data }: MessageEvent<Message>) => {
        if (data === 'here') resolve(true)
      })
      setTimeout(resolve, PATIENCE_MS, false)
      // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has none
      channel.postMessage('asked' satisfies Message)
    })
  } finally {
    channel.close()
  }
}
