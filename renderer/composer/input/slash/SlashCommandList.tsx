/*
 * Shows slash commands and skills as a suggestion list, either in a dock with a header and count
 * or in a bare popover. The caller filters and orders the commands and owns the active index; this
 * code turns them into rows and maps a chosen row back to its command by position. The query
 * serves to highlight the matching part of a label.
 */
import { Sparkle, SquareSlash } from 'lucide-react'
import type { SlashCommandEntry } from '../../../contracts/records/agents/capabilities.ts'
import { t } from '../../../frame/text/t.ts'
import { ThreadDock } from '../../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../../thread-pane/docks/kit/ThreadDockHeader.tsx'
import { type Suggestion, SuggestionList } from '../SuggestionList.tsx'
import { commandLabel, isDollarCommand, matchSlashCommand } from './matchSlashCommand.ts'

export type SlashCommandListProps = {
  listId: string
  commands: readonly SlashCommandEntry[]
  query?: string
  /**
   * A position in `commands`, counted across sections.
   */
  activeIndex: number
  appearance?: 'dock' | 'popover'
  /**
   * Applies to the popover; the dock has a fixed limit of its own.
   */
  maxHeight?: number | string
  onSelect: (command: SlashCommandEntry) => void
  onActiveIndexChange?: (index: number) => void
}

export function SlashCommandList({
  listId,
  commands,
  query = '',
  appearance = 'dock',
  maxHeight = '20rem',
  ...props
}: SlashCommandListProps) {
  // Leaves out the dock as well, so no empty header remains.
  if (commands.length === 0) return null
  // Rows must stay in the order of `commands`, because selection reports an index. An index
  // without a command is ignored.
  const list = (
    <SuggestionList
      id={listId}
      label={t('Commands')}
      rows={commands.map((command) => commandRow(command, query))}
      activeIndex={props.activeIndex}
      style={{ maxHeight: appearance === 'dock' ? 'min(12rem, 32vh)' : maxHeight }}
      onSelect={(index) => commands[index] && props.onSelect(commands[index])}
      onActiveIndexChange={props.onActiveIndexChange}
    />
  )
  if (appearance === 'popover') return <div className="quorvane-mention-popover w-full">{list}</div>
  return (
    <ThreadDock ariaLabel={t('Commands')}>
      <ThreadDockHeader icon={SquareSlash} title={t('Commands')} countLabel={commands.length} />
      {list}
    </ThreadDock>
  )
}

export function SlashCommandLabel({ command, query }: { command: SlashCommandEntry; query: string }) {
  const label = commandLabel(command)
  // Without a match both ends are 0, so no mark is drawn and the last slice holds the whole label.
  // A highlight from 0 to 3 splits "review" into "rev" and "iew".
  const { start = 0, end = 0 } = matchSlashCommand(command, query)?.highlight ?? {}
  return (
    <span className="quorvane-mention-popover__label shrink-0">
      {!isDollarCommand(command) && <span className="text-muted">/</span>}
      {label.slice(0, start)}
      {end > start && (
        <mark className="bg-transparent font-medium text-accent-soft-foreground">
          {label.slice(start, end)}
        </mark>
      )}
      {label.slice(end)}
    </span>
  )
}

function commandRow(command: SlashCommandEntry, query: string): Suggestion {
  const { id, section, skillPath, skillProvider, skillScope, description, argumentHint } = command
  const isSkill = section === 'skills'
  // False or undefined for a plain command or a skill without a provider, so that the note falls
  // back to the argument hint.
  const source =
    isSkill && skillProvider && `${skillProvider} · ${skillScope === 'project' ? t('Project') : t('Global')}`
  const note = source || argumentHint
  // The prefix keeps a skill's key apart from a command with the same id, and the path tells
  // skills with equal ids apart.
  return {
    key: isSkill ? `skill:${skillPath ?? id}` : id,
    section: isSkill ? t('Skills') : t('Commands'),
    content: (
      <>
        {isDollarCommand(command) && <Sparkle aria-hidden className="size-3.5 shrink-0 text-muted" />}
        <SlashCommandLabel command={command} query={query} />
        <span className="quorvane-mention-popover__description">{description}</span>
        {note && <span className="quorvane-mention-popover__detail">{note}</span>}
      </>
    ),
  }
}
