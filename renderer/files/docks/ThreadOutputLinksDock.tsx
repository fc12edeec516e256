/*
 * Lists links from a thread, the first few at first and the rest on request, and opens each in the
 * way its target needs. An external link goes to openWrittenLink, a file that can only be
 * downloaded is downloaded, and anything else opens through the chat pane's file actions. Failures
 * of the last two are reported in a toast. The caller supplies the items, title and icons, so one
 * component serves several kinds of output.
 */
import { Download, ExternalLink, type LucideIcon } from 'lucide-react'
import { useState } from 'react'
import { isOnlyDownloadable } from '../../agents/transcript/localLinks.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { openWrittenLink } from '../../browser/openWrittenLink.ts'
import type { ThreadFileOutputGroups } from '../../state/docks/threadFileOutputs.ts'
import { makeFilesRootContext } from '../../state/files/filesRoot.ts'
import { useProject } from '../../state/selectors/records.ts'
import { createChatPaneFileActions } from '../../thread-pane/pane/createChatPaneFileActions.ts'
import { downloadChatFile } from '../../timeline/media/chatMediaSource.ts'
import { useLoadedCount } from '../../threads/history/useLoadedCount.ts'
import { CollapsibleDock } from './CollapsibleDock.tsx'

const FIRST_ROWS = 5

/**
 * Taken from the files group, so items of another group must have the same shape.
 */
type Items = ThreadFileOutputGroups['files']
type Props = { items: Items; thread: Thread; title: string; icon: LucideIcon; rowIcon: LucideIcon }

/** Lists the files or artifacts that are linked in a thread's messages. */
export function ThreadOutputLinksDock({ items, thread, title, icon, rowIcon }: Props) {
  const [showsAll, setShowsAll] = useState(false)
  const project = useProject(thread.projectId)
  const count = useLoadedCount(thread.id, items.length)
  // Negative for a short list: 8 items give 3 hidden ones, but 4 items give -1 and no button. It
  // doesn't depend on showsAll, so the button stays to collapse the list again.
  const hidden = items.length - FIRST_ROWS

  function open({ external, target }: Items[number]) {
    // Comes before the check for the project, because an external link needs no folder to open.
    if (external) return openWrittenLink(target)
    if (!project) return
    const { worktreePath, worktreeBranch: branch } = thread
    // Uses the thread's worktree and branch, so that a target is looked up where the thread works
    // and not just in the project's main folder.
    const targetContext = makeFilesRootContext(project, worktreePath, branch)
    // Must come before the file actions, which would otherwise be asked to open a file that can
    // only be downloaded.
    if (isOnlyDownloadable(target)) {
      return void downloadChatFile(targetContext.projectLocation, target).catch((error: unknown) =>
        toast.danger(t("The file couldn't be downloaded"), { description: translateErrorMessage(error) }),
      )
    }
    const actions = createChatPaneFileActions({ project, targetContext, worktreePath, branch })
    // The action is optional and may return nothing. Promise.resolve turns either case into a
    // promise, so that catch can be called on it.
    Promise.resolve(actions.openProjectRelativePath?.(target)).catch(() =>
      toast.danger(t("{path} couldn't be opened.", { path: target })),
    )
  }
  return (
    <CollapsibleDock icon={icon} title={title} count={count}>
      {(showsAll ? items : items.slice(0, FIRST_ROWS)).map((item) => {
        // Tests the item in the same order as open does, so the icon tells what a click will do.
        // Change both together.
        const Icon = item.external ? ExternalLink : isOnlyDownloadable(item.target) ? Download : rowIcon
        // The target is the key of the row, so it has to be unique within items.
        return (
          <button
            key={item.target}
            type="button"
            title={item.target}
            className="flex w-full items-center gap-2 rounded-md px-1 py-1 text-start ring-focus outline-none ring-inset hover:bg-default-soft focus-visible:ring-2"
            onClick={() => open(item)}
          >
            <Icon aria-hidden className="size-3.5 shrink-0 text-muted" />
            <span className="flex min-w-0 flex-col">
              <span className="truncate">{item.name}</span>
              <span className="truncate text-muted">{item.target}</span>
            </span>
          </button>
        )
      })}
      {hidden > 0 && (
        <Button
          size="sm"
          variant="ghost"
          className="text-muted"
          aria-expanded={showsAll}
          onPress={() => setShowsAll(!showsAll)}
        >
          {showsAll ? t('Show fewer') : t('Show {count} more', { count: hidden })}
        </Button>
      )}
    </CollapsibleDock>
  )
}
