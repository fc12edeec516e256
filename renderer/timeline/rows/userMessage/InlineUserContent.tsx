/*
 * Turns the references in a prompt into small labelled chips. `MessageChip` picks the form: a
 * thread becomes a button that opens it, a file becomes a `FilePathChip`, and other kinds become a
 * pill whose content `describePromptChip` works out. `InlineUserContent` strings segments together
 * and passes `isStatic`, which replaces both pressable forms with pills. File and thread chips
 * read the item's Markdown context, which may be absent, so each has a fallback for it.
 */
import { MessageSquare, MessagesSquare, Plug, Sparkles, Target } from 'lucide-react'
import { Fragment, type MouseEvent, type ReactNode } from 'react'
import { PluginIcon } from '../../../extensions/plugins/PluginIcon.tsx'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { reviewCommentLocation, threadMentionLabel } from '../../../runtime/values/segments.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { threadsById } from '../../../state/selectors/records.ts'
import { toProjectRelativeLabel } from '../../chatPaths.ts'
import { navigateToThread } from '../../../threads/actions/navigation/navigateToThread.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { FilePathChip } from '../../markdown/FilePathChip.tsx'
import type { PromptChip, PromptChipSegment } from './promptChips.ts'

type PromptChipPresentation = {
  icon: ReactNode
  label: string
  title?: string
  skillName?: string
  pluginId?: string
  mcpName?: string
}

/** A prompt on one line, for use inside a button, where nothing else can be pressed. */
export function InlineUserContent({ segments }: { segments: readonly PromptChipSegment[] }) {
  // The text after a command comes without its leading space, so a space is put back after the
  // segment with the key `command`: "/review the " arrives as a chip and then "the ".
  return segments.map(({ key, chip, ...segment }) => (
    <Fragment key={key}>
      {chip ? <MessageChip chip={chip} isStatic /> : 'text' in segment && segment.text}
      {key === 'command' && ' '}
    </Fragment>
  ))
}

export function MessageChip({ chip, isStatic = false }: { chip: PromptChip; isStatic?: boolean }) {
  // The hook runs before the returns below, because React needs the same hooks in the same order
  // even if the chip changes its kind.
  const context = useItemMarkdownContext()
  if (chip.kind === 'thread' && !isStatic) return <ThreadMentionChip {...chip} />
  if (chip.kind !== 'file') return <PromptChipPill {...describePromptChip(chip)} />
  // Without a known project location, the path is shown as it is stored in the chip.
  const path = context?.projectLocation
    ? toProjectRelativeLabel(chip.path, context.projectLocation)
    : chip.path
  return isStatic ? (
    <PromptChipPill icon="@" label={path} />
  ) : (
    <FilePathChip path={path} name={path} onOpen={context?.openProjectRelativePath} />
  )
}

/**
 * Files are excluded because their label depends on the project location, which `MessageChip`
 * takes from the context.
 */
function describePromptChip(chip: Exclude<PromptChip, { kind: 'file' }>): PromptChipPresentation {
  switch (chip.kind) {
    case 'command':
      // The slash takes the place of an icon, so the command `compact` reads as "/compact". Only
      // `goal` has a picture instead.
      return { icon: chip.command === 'goal' ? <Target /> : '/', label: chip.command }
    case 'skill': {
      const { name, pluginId, pluginName } = chip
      // A skill from a plugin is shown under the plugin's name, and its own name remains only in
      // `skillName`. The empty id below is just for the icon: the returned `pluginId` stays
      // undefined if there is none.
      if (!pluginName) return { icon: <Sparkles />, label: name, skillName: name }
      return {
        icon: <PluginIcon pluginId={pluginId ?? ''} className="size-3.5" />,
        label: pluginName,
        skillName: name,
        pluginId,
      }
    }
    case 'diff_comment': {
      // The tooltip holds the location and, on a second line, the whole comment, since the pill
      // itself shows only a location.
      const title = `${reviewCommentLocation(chip.block)}\n${chip.block.body}`
      return { icon: <MessageSquare />, label: reviewCommentLocation(chip.block, true), title }
    }
    case 'mcp':
      return { icon: <Plug />, label: chip.name, mcpName: chip.name }
    case 'thread':
      return { icon: <MessagesSquare />, label: threadMentionLabel(chip) }
  }
}

/** A file, skill or other reference in a sent prompt. It looks the same as in the composer. */
function PromptChipPill({
  icon,
  label,
  title = label,
  skillName,
  pluginId,
  mcpName,
}: PromptChipPresentation) {
  // A plugin is announced by its label and a plain skill as, for example, "Skill tidy". For other
  // kinds this is undefined, so the pill gets neither a role nor a label and its visible text is
  // read.
  const name = pluginId ? label : skillName && t('Skill {skill}', { skill: label })
  return (
    <span
      className="quorvane-slash-chip"
      title={title}
      role={name ? 'img' : undefined}
      aria-label={name}
      data-skill-name={skillName}
      data-mcp-name={mcpName}
      data-plugin-id={pluginId}
    >
      <span className="quorvane-slash-chip__slash">{icon}</span>
      <span className="quorvane-slash-chip__name">{label}</span>
    </span>
  )
}

function ThreadMentionChip({ threadId, title }: { threadId: string; title: string }) {
  const context = useItemMarkdownContext()
  const label = threadMentionLabel({ threadId, title })
  function open(event: MouseEvent): void {
    // Keeps the click from also reaching handlers on the elements around the chip.
    event.stopPropagation()
    // The store is read at the moment of the click, so a thread that was removed after rendering
    // is noticed, and the chip needn't render again whenever threads change.
    if (!threadsById(useAppStore.getState().threads).has(threadId))
      toast.danger(t('This thread no longer exists.'))
    else if (context?.openThread) context.openThread(threadId)
    else navigateToThread(threadId)
  }
  return (
    <Tooltip content={label} delay={200}>
      <button
        type="button"
        className="quorvane-slash-chip quorvane-thread-mention-chip"
        aria-label={t('Open thread {label}', { label })}
        data-thread-mention-id={threadId}
        data-thread-mention-title={title || undefined}
        onClick={open}
      >
        <span className="quorvane-slash-chip__slash">
          <MessagesSquare />
        </span>
        <span className="quorvane-slash-chip__name">{label}</span>
      </button>
    </Tooltip>
  )
}
