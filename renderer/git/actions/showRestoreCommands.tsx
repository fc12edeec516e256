import type { HostEventOf } from '../../contracts/records/hosts/hostEvent.ts'
import { formatTime } from '../../frame/text/formatTime.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { copyText } from '../../frame/util/copyText.ts'

type KeptWork = HostEventOf<'work-kept'>

/**
 * The open toast. If the user deletes several worktrees with their branches, one toast shows the commands for
 * all of them.
 */
let shown: { key: string; kept: readonly KeptWork[] } | undefined

const MAX_SHOWN = 4

/** Shows the commands that restore deleted work, until the user closes the toast. */
export function showRestoreCommands(event: KeptWork): void {
  const kept = [...(shown?.kept ?? []).filter(({ commit }) => commit !== event.commit), event]
  if (shown) toast.close(shown.key)
  const commands = kept.map(commandOf).join('\n')
  const shownCommands = kept.slice(-MAX_SHOWN).map(commandOf).join('\n')
  const unshown = kept.length - MAX_SHOWN
  const leftOut = kept.flatMap((work) => work.leftOut)
  // Name the earliest date, because all of the deleted work is kept until then.
  const until = formatTime(new Date(`${kept[0]!.until}T00:00`), { dateStyle: 'long' })
  const key = toast.info(t('What was deleted is kept until {until}. This brings it back:', { until }), {
    description: (
      <>
        <span className="block font-mono text-xs wrap-anywhere whitespace-pre-wrap">{shownCommands}</span>
        {unshown > 0 && <span className="block">{t('{count} more', { count: unshown })}</span>}
        {leftOut.length > 0 && (
          <span className="mt-1 block wrap-anywhere">
            {t('Too large or unreadable, and not kept: {names}', { names: leftOut.join(', ') })}
          </span>
        )}
      </>
    ),
    timeout: 0,
    actionProps: {
      children: t('Copy'),
      isCopy: true,
      onPress: () => void copyText(commands).catch(showFailure),
    },
    onClose: () => {
      if (shown?.key === key) shown = undefined
    },
  })
  shown = { key, kept }
}

const commandOf = ({ folder, branch, commit }: KeptWork) =>
  `git -C ${quoted(folder)} ${branch === undefined ? 'stash apply' : `branch ${quoted(branch)}`} ${commit}`

const quoted = (text: string) => (/^[\w./:\\-]+$/.test(text) ? text : `'${text.replaceAll("'", `'\\''`)}'`)
