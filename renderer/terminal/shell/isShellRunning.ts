import { watchRoutedTerminal } from '../feed/watchRoutedTerminal.ts'

/** Whether the shell is still running. Waits until its host can be reached and has answered. */
export async function isShellRunning(shellId: string, owner: string | undefined): Promise<boolean> {
  let stopWatching = () => {}
  const answer = await new Promise<boolean>((resolve) => {
    stopWatching = watchRoutedTerminal(
      shellId,
      {
        onSnapshot: ({ processState }) => resolve(processState === 'running'),
        onOutput: () => resolve(true),
        onWatchError: ({ code }) => resolve(code !== 'not-found'),
      },
      owner,
    )
  })
  stopWatching()
  return answer
}
