/*
 * Draws a path bar and a scrolling list for a folder browser whose state is kept by the hook
 * behind `browser`, not here. Clicks end in `open` or `retry`, and the result comes back as a new
 * `browser` prop. The path text follows `choosablePath`, so it changes as soon as a folder is
 * opened, while the parent and home buttons use the last loaded listing until the next one
 * arrives.
 */
import { ArrowUp, File, Folder, House } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { PathText } from './PathText.tsx'
import type { FolderBrowser } from './useFolderBrowser.ts'

/**
 * Shared by the folder buttons and the plain file rows, so that both line up.
 */
const ROW = 'flex h-row w-full items-center gap-2 rounded-md px-2 text-start text-sm'

/** The content of a folder picker, for a dialog or a sheet. */
export function FolderBrowserView({ browser, className }: { browser: FolderBrowser; className: string }) {
  const { listing, choosablePath, open } = browser
  const entries = useRef<HTMLDivElement>(null)
  // The scrolling element stays mounted from folder to folder. Without this reset, a new listing
  // would appear at the scroll position of the former one.
  useEffect(() => {
    entries.current?.scrollTo({ top: 0 })
  }, [listing])
  function openEntry(path: string) {
    // The pressed row disappears when its folder opens, so move the focus to the list.
    entries.current?.focus()
    open(path)
  }
  // Before the first listing arrives, the parent button is disabled and the home button passes an
  // empty path, which opens the home folder.
  return (
    <div className={`flex min-h-0 flex-col gap-1 text-foreground ${className}`}>
      <div className="flex items-center gap-1">
        <IconButton
          label={t('Parent folder')}
          isDisabled={!listing?.parentPath}
          onPress={() => open(listing?.parentPath ?? '')}
        >
          <ArrowUp />
        </IconButton>
        <IconButton label={t('Home folder')} onPress={() => open(listing?.homePath ?? '')}>
          <House />
        </IconButton>
        <span title={choosablePath} className="flex min-w-0 flex-1 px-1 text-sm">
          {choosablePath ? <PathText path={choosablePath} /> : t(listing ? 'This machine' : '…')}
        </span>
      </div>
      <div
        ref={entries}
        tabIndex={-1}
        className="min-h-0 flex-1 overflow-y-auto rounded-md border border-border p-1 outline-none"
      >
        <Entries browser={browser} onOpen={openEntry} />
      </div>
    </div>
  )
}

function Entries({ browser, onOpen }: { browser: FolderBrowser; onOpen: (path: string) => void }) {
  const { listing, isLoading, error, retry } = browser
  // This check must come first: while the next folder loads, `listing` still holds the former one,
  // whose rows would otherwise stay clickable under the new path.
  if (isLoading) return <CenteredLoader size="md" />
  // A failed load also keeps the former listing, so the error takes precedence over its rows.
  if (error || !listing) {
    return (
      <EmptyState title={<span className="text-danger">{error}</span>}>
        <Button variant="secondary" onPress={retry}>
          {t('Retry')}
        </Button>
      </EmptyState>
    )
  }
  if (listing.entries.length === 0) return <EmptyState title={t('This folder is empty.')} />
  // Two passes put folders before files and keep the listing's order within each group.
  const ofType = (type: string) => listing.entries.filter((entry) => entry.type === type)
  return (
    <>
      {ofType('directory').map(({ name, path }) => (
        <button
          key={path}
          type="button"
          className={`${ROW} ring-focus outline-none ring-inset hover:bg-default-soft focus-visible:ring-2`}
          onClick={() => onOpen(path)}
        >
          <Folder aria-hidden className="size-4 shrink-0 text-muted" />
          <span className="truncate">{name}</span>
        </button>
      ))}
      {ofType('file').map(({ name, path }) => (
        <div key={path} data-static="" className={`${ROW} text-muted`}>
          <File aria-hidden className="size-4 shrink-0" />
          <span className="truncate">{name}</span>
        </div>
      ))}
      {listing.truncated && (
        <p className="p-2 text-xs text-muted">{t('There are more entries than shown here.')}</p>
      )}
    </>
  )
}
