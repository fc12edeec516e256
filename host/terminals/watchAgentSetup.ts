import type { Terminal } from './terminal.ts'

export type AgentSetup = 'login' | 'install' | 'update'

/** What a client's wrapper prints after the command. The shell's echo of the command has no escape character. */
const COMPLETION_MARK = '\x1b]777;quorvane-login-complete='

/** Clients sign agents in and install them in shells that are named for it. Tells once when such a run is over. */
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
