import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import type { Project } from '../contracts/records/projects/project.ts'
import { lookupByProviderKind } from './lookupByProviderKind.ts'

type SignIn = { status: SigningIn; project?: Pick<Project, 'remoteServerId'>; onAuthenticated: () => void }

/** The fields of the agent's status that a watcher needs. */
export type SigningIn = Pick<AgentStatus, 'kind' | 'envKind' | 'envDistro' | 'authState'>

/**
 * Detects when the user has signed in to an agent whose sign-in command doesn't exit by itself. Returns the
 * function that stops watching.
 */
export type ProviderLoginWatcher = (signIn: SignIn) => () => void

const watchers = new Map<string, ProviderLoginWatcher>()

export function registerProviderLoginWatcher(kind: string, watcher: ProviderLoginWatcher): void {
  watchers.set(kind, watcher)
}

export function startProviderLoginWatcher(signIn: SignIn): (() => void) | undefined {
  return lookupByProviderKind(watchers, signIn.status.kind)?.(signIn)
}
