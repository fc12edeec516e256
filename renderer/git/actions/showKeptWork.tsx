import type { HostEventOf } from '../../contracts/records/hosts/hostEvent.ts'
import { formatTime } from '../../frame/text/formatTime.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { machineNameOf } from '../../remote/servers/machineNameOf.ts'

type KeptWork = HostEventOf<'work-kept'>
type KeptFolder = HostEventOf<'folder-kept'>
type Shown = { key: string; work: readonly KeptWork[]; folders: readonly KeptFolder[] }

/**
 * The open toast of each machine, by connection key. If the user deletes several worktrees with their
 * branches, one toast shows what is kept of all of them.
 */
const shown = new Map<string, Shown>()

const MAX_SHOWN = 4
const TIMEOUT_MS = 60_000
/** Most deleted folders contain nothing of interest. */
const FOLDER_TIMEOUT_MS = 10_000

/**
 * Shows what the host keeps of deleted work: the commands that restore it, and the folders of deleted
 * worktrees.
 */
export function showKeptWork(event: KeptWork | KeptFolder, connectionKey = ''): void {
  const open = shown.get(connectionKey)
  const former = open ?? { work: [], folders: [] }
  const work =
    event.type === 'work-kept'
      ? [...former.work.filter(({ commit }) => commit !== event.commit), event]
      : former.work
  const folders = event.type === 'folder-kept' ? [...former.folders, event] : former.folders
  if (open) toast.close(open.key)
  const commands = work.map(commandOf)
  const places = folders.map(({ folder }) => folder)
  // The paths are long, and the folders are usually in the same one.
  const shownPlaces = places.length > 1 ? [...new Set(places.map(parentOf))] : places
  const leftOut = work.flatMap((each) => each.leftOut)
  const machine = machineNameOf(connectionKey)
  // Name the earliest date, because everything is kept until then.
  const until = formatTime(new Date(`${(work[0] ?? folders[0])!.until}T00:00`), { dateStyle: 'long' })
  const title =
    work.length > 0
      ? t('What was deleted is kept until {until}. To restore it, run:', { until })
      : t(
          '{count, plural, one {The deleted folder is kept here until {until}:} other {The deleted folders are kept here until {until}:}}',
          { count: folders.length, until },
        )
  const key = toast.info(title, {
    description: (
      <>
        <Lines lines={commands} />
        {work.length > 0 && places.length > 0 && (
          <span className="mt-1 block">{t('Everything else is still here:')}</span>
        )}
        <Lines lines={shownPlaces} />
        {/* This machine may have a repository at the same path, but not the copy. */}
        {machine && (
          <span className="mt-1 block">{t('Machine: {currentLabel}', { currentLabel: machine })}</span>
        )}
        {leftOut.length > 0 && (
          <span className="mt-1 block wrap-anywhere">
            {t('Too large or unreadable, and not kept: {names}', { names: leftOut.join(', ') })}
          </span>
        )}
      </>
    ),
    timeout: work.length > 0 ? TIMEOUT_MS : FOLDER_TIMEOUT_MS,
    actionProps: {
      children: t('Copy'),
      isCopy: true,
      onPress: () => void copyText((commands.length > 0 ? commands : places).join('\n')).catch(showFailure),
    },
    onClose: () => {
      if (shown.get(connectionKey)?.key === key) shown.delete(connectionKey)
    },
  })
  shown.set(connectionKey, { key, work, folders })
}

function Lines({ lines }: { lines: readonly string[] }) {
  if (lines.length === 0) return null
  return (
    <>
      <span className="block font-mono text-xs wrap-anywhere whitespace-pre-wrap">
        {lines.slice(-MAX_SHOWN).join('\n')}
      </span>
      {lines.length > MAX_SHOWN && (
        <span className="block">{t('{count} more', { count: lines.length - MAX_SHOWN })}</span>
      )}
    </>
  )
}

const parentOf = (path: string) => path.replace(/[\\/][^\\/]+$/, '')

const commandOf = ({ folder, branch, commit }: KeptWork) =>
  `git -C ${quoted(folder)} ${branch === undefined ? 'stash apply' : `branch ${quoted(branch)}`} ${commit}`

const quoted = (text: string) => (/^[\w./:\\-]+$/.test(text) ? text : `'${text.replaceAll("'", `'\\''`)}'`)
