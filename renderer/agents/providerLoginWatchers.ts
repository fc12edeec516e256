import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import type { Project } from '../contracts/records/projects/project.ts'
import { lookupByProviderKind } from './lookupByProviderKind.ts'

type SignIn = { status: SigningIn; project?: Pick<Project, 'remoteServerId'>; onAuthenticated: () => void }

/** What a watch needs to know of its agent. */
export type SigningIn = Pick<AgentStatus, 'kind' | 'envKind' | 'envDistro' | 'authState'>

/** For agents whose sign-in command does not end by itself. Returns the end of the watch. */
export type ProviderLoginWatcher = (signIn: SignIn) => () => void

const watchers = new Map<string, ProviderLoginWatcher>()

export function registerProviderLoginWatcher(kind: string, watcher: ProviderLoginWatcher): void {
  watchers.set(kind, watcher)
}

export function startProviderLoginWatcher(signIn: SignIn): (() => void) | undefined {
  return lookupByProviderKind(watchers, signIn.status.kind)?.(signIn)
}
