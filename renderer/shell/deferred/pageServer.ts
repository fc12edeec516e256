export const ASK_AGAIN_MS = 2000
/** A machine that sleeps refuses nothing: without a limit, a request waits for minutes. */
const LONGEST_ANSWER_MS = 5000

let awaited: Promise<void> | undefined

/**
 * Resolves once whoever serves this page answers, at once if it does now. Without it no further code can be loaded, and
 * a reload would swap the window for the browser's error page.
 */
export function whenPageIsServed(): Promise<void> {
  return (awaited ??= askUntilServed().finally(() => (awaited = undefined)))
}

async function askUntilServed(): Promise<void> {
  while (!(await isPageServed())) await new Promise((resume) => setTimeout(resume, ASK_AGAIN_MS))
}

/** A relay in front of a host that is away answers with an error of its own. */
export const isPageServed = (): Promise<boolean> =>
  fetch(location.pathname, {
    method: 'HEAD',
    cache: 'no-store',
    signal: AbortSignal.timeout(LONGEST_ANSWER_MS),
  }).then(
    ({ status }) => status < 500,
    () => false,
  )
