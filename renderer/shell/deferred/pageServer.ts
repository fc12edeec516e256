export const ASK_AGAIN_MS = 2000
/**
 * How long to wait for an answer. A sleeping machine doesn't refuse requests, so they would otherwise wait
 * for minutes.
 */
const LONGEST_ANSWER_MS = 5000

let awaited: Promise<void> | undefined

/**
 * Resolves once the server of this page answers. Without it no more code can be loaded, and a reload would
 * replace the window by the browser's error page.
 */
export function whenPageIsServed(): Promise<void> {
  return (awaited ??= askUntilServed().finally(() => (awaited = undefined)))
}

async function askUntilServed(): Promise<void> {
  while (!(await isPageServed())) await new Promise((resume) => setTimeout(resume, ASK_AGAIN_MS))
}

/**
 * Whether the host serves this page. A 5xx error means that it doesn't: a relay in front of the host answers
 * with one while the host is offline.
 */
export const isPageServed = (): Promise<boolean> =>
  fetch(location.pathname, {
    method: 'HEAD',
    cache: 'no-store',
    signal: AbortSignal.timeout(LONGEST_ANSWER_MS),
  }).then(
    ({ status }) => status < 500,
    () => false,
  )
