/*
 * Loads in two stages: the accounts for a runtime, then the repositories of whichever account is
 * in effect. Both requests first await `readHome` to learn where they run. The account and
 * repository returned are derived from the current lists on each render, so a selection that is no
 * longer listed drops out by itself.
 */
import { useState } from 'react'
import type { ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { ForgeAccount } from '../../contracts/records/projects/project.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { callHost } from '../../runtime/bridge.ts'
import type { ProjectDestination } from './useProjectDestination.ts'

export type ForgeRepoSummary = ProcedureResult<'ghListRepos'>['repos'][number]
type Runtime = Pick<ProjectDestination, 'runtimeKey' | 'readHome'>

export type ForgeRepositories = ReturnType<typeof useForgeRepositories>

/**
 * The host is included because the same login can exist on several hosts.
 */
export const forgeAccountKey = ({ host, login }: ForgeAccount) => `${host}\n${login}`

/**
 * Returns the forge accounts on the selected machine, the repositories of the selected account, and the
 * user's selection.
 */
export function useForgeRepositories({ runtimeKey, readHome: readRuntime }: Runtime) {
  const accounts = useLoaded(
    runtimeKey,
    async () => (await callHost('ghListAccounts', { runtime: await readRuntime() })).accounts,
  )
  // Reloading a list also resets the selection, because the selected account and repository are compared by
  // identity.
  const [pickedAccount, selectAccount] = useState<ForgeAccount>()
  const [pickedRepo, selectRepo] = useState<ForgeRepoSummary>()
  const listed = accounts.value ?? []
  // The user's pick wins, then the active account, then the first one. An empty list leaves it
  // undefined.
  const account =
    listed.find((one) => one === pickedAccount) ?? listed.find(({ active }) => active) ?? listed[0]
  // Without an account the key is undefined, and `account!` relies on nothing being loaded then.
  const repos = useLoaded(account && [runtimeKey, forgeAccountKey(account)], () =>
    listRepos(readRuntime, account!),
  )
  // A pick from another account's list isn't found here, so it counts as no selection.
  const repo = repos.value?.find((one) => one === pickedRepo)
  return { accounts, account, selectAccount, repos, repo, selectRepo }
}

async function listRepos(readRuntime: () => Promise<ProjectLocation>, { host, login }: ForgeAccount) {
  return (await callHost('ghListRepos', { runtime: await readRuntime(), account: { host, login } })).repos
}
