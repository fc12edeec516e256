import type { Terminal } from './terminal.ts'

export type AgentSetup = 'login' | 'install' | 'update'

/**
 * Clients extend each setup command so that it prints this at its end. The shell also echoes the command as
 * it is typed, but without a real escape character, so the echo doesn't match.
 */
const COMPLETION_MARK = '\x1b]777;quorvane-login-complete='

/**
 * Detects when an agent's sign-in, installation or update has ended. Clients run these in shells whose id
 * starts with the kind of setup. Calls back once per run.
 */
export function watchAgentSetup(onEnded: (setup: AgentSetup) => void) {
  const readUpTo = new WeakMap<Terminal, number | 'told'>()
  return (shellId: string, terminal: Terminal): void => {
    const setup = /^(login|install|update):/.exec(shellId)?.[1] as AgentSetup | undefined
    const read = readUpTo.get(terminal) ?? 0
    if (!setup || read === 'told') return
    const { output } = terminal
    const news = output.read(Math.max(output.start, read - COMPLETION_MARK.length))
    const isOver = terminal.hasExited || news.includes(COMPLETION_MARK)
    readUpTo.set(terminal, isOver ? 'told' : output.end)
    if (isOver) onEnded(setup)
  }
}
