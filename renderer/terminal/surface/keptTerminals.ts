/*
 * Passes ownership of hidden terminals: taking one removes it from the map, so the caller must
 * then keep or dispose it.
 */
import { useAppStore } from '../../state/app/store.ts'
import type { LiveTerminal } from './LiveTerminal.ts'

/** Hidden terminals that stay loaded, because the app keeps the panes of their threads alive. */
const kept = new Map<string, LiveTerminal>()

export function takeKeptTerminal(terminalId: string): LiveTerminal | undefined {
  const terminal = kept.get(terminalId)
  kept.delete(terminalId)
  return terminal
}

export function keepOrDisposeTerminal(terminalId: string, terminal: LiveTerminal): void {
  takeKeptTerminal(terminalId)?.dispose()
  if (useAppStore.getState().keepAlivePaneIds.includes(terminalId)) kept.set(terminalId, terminal)
  else terminal.dispose()
}

// Disposes a kept terminal as soon as its id leaves the list, even if nobody takes it.
useAppStore.subscribe(({ keepAlivePaneIds }) => {
  for (const id of kept.keys()) if (!keepAlivePaneIds.includes(id)) takeKeptTerminal(id)?.dispose()
})
