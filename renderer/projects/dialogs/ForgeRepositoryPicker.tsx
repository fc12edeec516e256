/*
 * Lets the user choose one repository from the signed-in accounts of a machine. The data and both
 * selections are held in `forge`; only the search text is local. Control narrows step by step:
 * accounts load first, then an account is settled, and only then are its repositories listed,
 * filtered and offered. A chosen row goes out through `onChoose`, and the pressed row is whatever
 * `forge.repo` holds afterwards.
 */
import { Check, Lock } from 'lucide-react'
import { useState } from 'react'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { RelativeTime } from '../../frame/controls/RelativeTime.tsx'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { Select } from '../../frame/controls/select/Select.tsx'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { rich } from '../../frame/text/rich.ts'
import { t } from '../../frame/text/t.ts'
import { ForgeIcon } from '../../frame/controls/ForgeIcon.tsx'
import { type ForgeRepositories, type ForgeRepoSummary, forgeAccountKey } from './useForgeRepositories.ts'

type Props = {
  forge: ForgeRepositories
  /**
   * Receives the very object from the loaded list, not a copy, because the selection is compared
   * by identity.
   */
  onChoose: (repo: ForgeRepoSummary) => void
  /**
   * Called by the link in the hint that replaces the picker when there is no account.
   */
  onUseAddress: () => void
}

export function ForgeRepositoryPicker({ forge, onChoose, onUseAddress }: Props) {
  const { accounts, account } = forge
  if (accounts.isLoading) return <p className="text-sm text-muted">{t('Loading accounts…')}</p>
  // An empty account list ends up here as well, because `account` is then undefined.
  if (!account || !accounts.value) {
    return (
      <p className="rounded-md border border-dashed border-border p-3 text-sm text-muted">
        {rich(
          'No account is signed in. Run <code>gh auth login</code> there, or <link>clone by address</link>.',
          {
            code: <code className="text-xs text-foreground" />,
            link: <button type="button" className="text-link underline" onClick={onUseAddress} />,
          },
        )}
      </p>
    )
  }
  // The select works with string keys, so its change handler looks the key up in this list again
  // to pass on the original account object. With a single account, a plain line replaces the
  // select.
  const listed = accounts.value
  return (
    <div className="flex flex-col gap-2">
      {listed.length > 1 ? (
        <Select
          fullWidth
          aria-label={t('Account')}
          options={listed.map((one) => ({
            id: forgeAccountKey(one),
            label: one.login,
            detail: one.host,
            icon: <ForgeIcon />,
          }))}
          value={forgeAccountKey(account)}
          onChange={(key) => forge.selectAccount(listed.find((one) => forgeAccountKey(one) === key))}
        />
      ) : (
        <p className="flex items-center gap-2 text-sm text-foreground">
          <ForgeIcon />
          {account.login}
        </p>
      )}
      <Repositories key={forgeAccountKey(account)} forge={forge} onChoose={onChoose} />
    </div>
  )
}

/**
 * The search text lives here rather than in the parent because this component is keyed by account:
 * switching accounts remounts it and clears the search.
 */
function Repositories({ forge, onChoose }: Pick<Props, 'forge' | 'onChoose'>) {
  const [search, setSearch] = useState('')
  return (
    <>
      <SearchField
        label={t('Search repositories')}
        placeholder={t('Search repositories…')}
        value={search}
        onChange={setSearch}
      />
      <div className="h-48 overflow-y-auto rounded-md border border-border p-1">
        <RepositoryRows forge={forge} wanted={search.trim().toLowerCase()} onChoose={onChoose} />
      </div>
    </>
  )
}

/**
 * `wanted` must already be trimmed and in lower case, since only the repository's texts are
 * converted here.
 */
function RepositoryRows({ forge, wanted, onChoose }: Pick<Props, 'forge' | 'onChoose'> & { wanted: string }) {
  const { repos } = forge
  if (repos.isLoading) return <CenteredLoader size="md" />
  // Only an `Error` has a message that can be translated; any other outcome without a value gets
  // the general text.
  if (!repos.value) {
    const text =
      repos.error instanceof Error
        ? translateErrorMessage(repos.error)
        : t("The repositories couldn't be loaded.")
    return <EmptyState title={<span className="text-danger">{text}</span>} />
  }
  // A match in either the name or the description is enough. Typing " Shop " gives "shop", which
  // finds "robin/Shop". A missing description simply doesn't match, and an empty search keeps
  // every repository because each name contains the empty string.
  const shown = repos.value.filter((repo) =>
    [repo.nameWithOwner, repo.description].some((text) => text?.toLowerCase().includes(wanted)),
  )
  // The unfiltered length tells an account without repositories from a search without hits.
  if (shown.length === 0) {
    return (
      <EmptyState
        title={t(
          repos.value.length === 0 ? 'This account has no repositories.' : 'No matching repositories.',
        )}
      />
    )
  }
  // The check mark of other rows is made invisible instead of being left out, so it keeps its
  // width and the texts don't shift when the selection changes.
  return shown.map((repo) => (
    <button
      key={repo.nameWithOwner}
      type="button"
      aria-pressed={repo === forge.repo}
      className="flex w-full items-center gap-2 rounded-md px-2 py-1 text-start ring-focus outline-none ring-inset hover:bg-default-soft focus-visible:ring-2 aria-pressed:bg-default-soft"
      onClick={() => onChoose(repo)}
    >
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="flex items-center gap-1.5 text-sm text-foreground">
          <span className="truncate">{repo.nameWithOwner}</span>
          {repo.isPrivate && (
            <Lock role="img" aria-label={t('Private')} className="size-3 shrink-0 text-muted" />
          )}
        </span>
        <span className="truncate text-xs text-muted">{repo.description || t('No description')}</span>
      </span>
      {repo.pushedAt && <RelativeTime iso={repo.pushedAt} className="shrink-0 text-xs text-muted" />}
      <Check
        aria-hidden
        className={`size-3.5 shrink-0 text-accent ${repo === forge.repo ? '' : 'invisible'}`}
      />
    </button>
  ))
}
