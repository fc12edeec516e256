/*
 * Lists the downloads from a shared store and lets the user control them. The page loads the list
 * from the host into the store and selects only the ids that match the search; each row then looks
 * up its own download by id, so progress in one download doesn't render the whole list again. A
 * row's buttons send an action to the host and don't edit the store, so the row changes only when
 * the store does.
 */
import { Download, File, Folder, FolderOpen, type LucideIcon, Pause, Play, Trash2, X } from 'lucide-react'
import { useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { BrowserDownload } from '../../contracts/records/hosts/browser.ts'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { formatBytes } from '../../frame/util/formatBytes.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useBrowserDownloadsStore } from '../stores/useBrowserDownloadsStore.ts'
import { downloadPercent, matchesDownload, urlHostLabel } from './downloadRules.ts'

export function BrowserDownloadsPage() {
  const [search, setSearch] = useState('')
  // The selector builds a new array each time. useShallow compares the ids one by one, so the page
  // renders again only when the matching ids or their order change, not when received bytes do.
  const ids = useBrowserDownloadsStore(
    useShallow(({ downloads }) =>
      downloads.filter((download) => matchesDownload(download, search)).map(({ id }) => id),
    ),
  )
  // Tells a search without matches from an empty list, which need different texts.
  const hasAny = useBrowserDownloadsStore(({ downloads }) => downloads.length > 0)

  // The result goes into the store rather than local state, so the rows and the selectors above
  // see it.
  const { isLoading } = useLoaded(
    'downloads',
    async () => useBrowserDownloadsStore.getState().setDownloads(await callHost('browserGetDownloads')),
    { onFailure: () => toast.danger(t("The downloads couldn't be loaded.")) },
  )

  // Rows take precedence over the loader, so downloads already in the store stay visible while the
  // list loads.
  return (
    <div className="absolute inset-0 overflow-y-auto bg-content">
      <div className="mx-auto flex min-h-full w-full max-w-3xl flex-col gap-4 p-6">
        <header className="flex flex-wrap items-center gap-3">
          <Download aria-hidden className="size-5 text-muted" />
          <h2 className="flex-1 text-base font-semibold">{t('Downloads')}</h2>
          <SearchField label={t('Search downloads')} value={search} onChange={setSearch} />
        </header>
        {ids.length > 0 ? (
          <ul className="flex flex-col divide-y divide-separator">
            {ids.map((id) => (
              <BrowserDownloadRow key={id} downloadId={id} />
            ))}
          </ul>
        ) : isLoading ? (
          <CenteredLoader />
        ) : (
          <EmptyState
            icon={Download}
            className="flex-1"
            {...(hasAny
              ? { title: t('No matching downloads.') }
              : {
                  title: t('No downloads yet'),
                  description: t('What you download in this browser is listed here.'),
                })}
          />
        )}
      </div>
    </div>
  )
}

type Action = 'pause' | 'resume' | 'cancel' | 'remove' | 'open' | 'show-in-folder'

function BrowserDownloadRow({ downloadId: id }: { downloadId: string }) {
  // Undefined if the download has left the store before the page has dropped its row. The early
  // return has to stay below the hooks, because React needs the same hooks in each render.
  const download = useBrowserDownloadsStore(({ downloads }) => downloads.find((each) => each.id === id))
  const [isBusy, setBusy] = useState(false)
  if (!download) return null
  const { filename, url, state, canResume, receivedBytes, totalBytes } = download

  // Disables all buttons of this row until the host has answered. A failure is shown and then the
  // buttons work again.
  const act = (action: Action) => async () => {
    setBusy(true)
    await callHost('browserDownloadAction', { id, action }).catch(showFailure)
    setBusy(false)
  }
  // A paused download counts as running: it can be cancelled, but not removed from the list.
  const isRunning = state === 'progressing' || state === 'paused'
  // The last value decides whether a button appears. For example, a paused download with canResume
  // offers Resume and Cancel, an interrupted one with canResume offers Resume and Remove, and a
  // cancelled one offers only Remove.
  const actions: [Action, label: string, Icon: LucideIcon, isOffered: boolean][] = [
    ['resume', t('Resume'), Play, canResume && (state === 'paused' || state === 'interrupted')],
    ['pause', t('Pause'), Pause, canResume && state === 'progressing'],
    ['cancel', t('Cancel'), X, isRunning],
    ['open', t('Open'), FolderOpen, state === 'completed'],
    ['show-in-folder', t('Show in folder'), Folder, state === 'completed'],
    ['remove', t('Remove from the list'), Trash2, !isRunning],
  ]
  // A total of 0 means that the size is unknown, so only the received amount is shown.
  const size =
    totalBytes > 0 ? `${formatBytes(receivedBytes)} / ${formatBytes(totalBytes)}` : formatBytes(receivedBytes)
  return (
    <li className="flex flex-col gap-2 py-3">
      <div className="flex items-center gap-3">
        <File aria-hidden className="size-5 shrink-0 text-muted" />
        <div className="flex min-w-0 flex-1 flex-col">
          <span className="truncate font-medium" title={filename}>
            {filename}
          </span>
          <span className="truncate text-xs text-muted" title={url}>
            {urlHostLabel(url)}
          </span>
        </div>
        {actions.map(
          ([action, label, Icon, isOffered]) =>
            isOffered && (
              <IconButton
                key={action}
                size="sm"
                label={label}
                isDisabled={isBusy}
                onPress={() => void act(action)()}
              >
                <Icon aria-hidden />
              </IconButton>
            ),
        )}
      </div>
      <DownloadProgress download={download} />
      <div className="flex justify-between text-xs text-muted">
        <span>{downloadStateText(download)}</span>
        <span className="tabular-nums">{size}</span>
      </div>
    </li>
  )
}

/**
 * With 512 of 2048 bytes the bar is 25% wide. While a running download has no known total,
 * aria-valuenow is left out and a pulsing third of the bar replaces the width.
 */
function DownloadProgress({ download }: { download: BrowserDownload }) {
  const percent = downloadPercent(download)
  // Limited to 'progressing', so a paused or failed download of unknown size shows a still, empty
  // bar instead of an animation that suggests activity.
  const isUnknown = percent === undefined && download.state === 'progressing'
  return (
    <div
      role="progressbar"
      aria-label={t('Download progress')}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      className="h-1 overflow-hidden rounded-full bg-default"
    >
      <div
        className={`h-full rounded-full bg-accent ${isUnknown ? 'w-1/3 animate-pulse' : ''}`}
        style={isUnknown ? undefined : { width: `${percent ?? 0}%` }}
      />
    </div>
  )
}

/**
 * Has no default case, so the type checker reports a new state that lacks a text here.
 */
function downloadStateText({ state, canResume }: BrowserDownload): string {
  switch (state) {
    case 'progressing':
      return t('Downloading')
    case 'paused':
      return t('Paused')
    case 'completed':
      return t('Done')
    case 'cancelled':
      return t('Cancelled')
    case 'interrupted':
      // Uses the same flag as the Resume button: "Failed" appears exactly when an interrupted
      // download can't be resumed.
      return canResume ? t('Interrupted') : t('Failed')
  }
}
