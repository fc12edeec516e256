/*
 * Edits two search settings: whether ignore files are respected, and which patterns are excluded.
 * The parent owns both values, so an edit goes out through a callback and shows once new props
 * arrive. The rows are rebuilt from `baseline` and `value` on each render. The only state here is
 * the text being typed and the pattern entered last. That pattern travels from the input through
 * `add` to the list, which scrolls its row into view.
 */
import { Input } from '@heroui/react/input'
import { Lock, X } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { SwitchLabel } from '../../frame/controls/SwitchLabel.tsx'
import { t } from '../../frame/text/t.ts'
import { anchorProps, SETTINGS_HEADING_CLASS, SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import {
  buildExcludePatternRows,
  type ExcludeMap,
  type ExcludePatternRow,
  withoutExcludePattern,
} from './excludePatterns.ts'

type Props = {
  useIgnoreFiles: boolean
  useIgnoreFilesNote: ReactNode
  onUseIgnoreFilesChange: (isOn: boolean) => void
  /** A button beside the switch that restores the inherited value. */
  useIgnoreFilesResetAction?: ReactNode
  /**
   * The overrides stored at this level, where false cancels a pattern from `baseline`. A pattern
   * missing here follows `baseline`.
   */
  value: ExcludeMap
  baseline: ExcludeMap
  /**
   * Receives the whole new map, not just the changed pattern.
   */
  onValueChange: (value: Record<string, boolean>) => void
  useIgnoreFilesAnchorId?: string
  excludePatternsAnchorId?: string
}

export function SearchSettingsEditor({ value, baseline, onValueChange, ...props }: Props) {
  // An object rather than a plain string, because each entry then counts as a new state. Entering
  // the same pattern twice scrolls to it both times.
  const [added, setAdded] = useState<{ pattern: string }>()
  function add(pattern: string): void {
    // A pattern stored as false becomes true again. An inherited one is stored as the level's own,
    // so it loses its "Default" mark. One already stored as true isn't written again, but the list
    // still scrolls to it.
    if (value[pattern] !== true) onValueChange({ ...value, [pattern]: true })
    setAdded({ pattern })
  }
  return (
    <div className="space-y-4">
      <SettingsRow
        anchorId={props.useIgnoreFilesAnchorId}
        title={t('Use ignore files')}
        description={props.useIgnoreFilesNote}
      >
        <div className="flex items-center gap-2">
          <SwitchLabel
            aria-label={t('Use ignore files')}
            isSelected={props.useIgnoreFiles}
            onChange={props.onUseIgnoreFilesChange}
          />
          {props.useIgnoreFilesResetAction}
        </div>
      </SettingsRow>
      <div {...anchorProps(props.excludePatternsAnchorId)} className="space-y-2">
        <SettingsRow
          title={t('Exclude patterns')}
          description={t('Matching files and folders are excluded from searches.')}
        />
        <ExcludePatternList
          rows={buildExcludePatternRows(baseline, value)}
          added={added}
          onRemove={(pattern) => onValueChange(withoutExcludePattern(baseline, value, pattern))}
        />
        <ExcludePatternInput onAdd={add} />
      </div>
    </div>
  )
}

function ExcludePatternList({
  rows,
  added,
  onRemove,
}: {
  rows: ExcludePatternRow[]
  /** The pattern that the user has just entered, which may have been in the list before. */
  added: { pattern: string } | undefined
  onRemove: (pattern: string) => void
}) {
  const addedRow = useRef<HTMLLIElement>(null)
  // The parent may pass the new value later than `added` changes. The row doesn't exist until
  // then, so its appearance has to run the effect a second time.
  const isListed = rows.some(({ pattern }) => pattern === added?.pattern)
  // A long list scrolls, and new patterns are at its end.
  useLayoutEffect(() => {
    // With `nearest`, a row that is already fully visible doesn't move. The ref is empty while no
    // row matches, for example after the added pattern was removed.
    addedRow.current?.scrollIntoView({ block: 'nearest' })
  }, [added, isListed])
  if (rows.length === 0) return <p className="text-xs text-muted">{t('No patterns.')}</p>
  return (
    <ul className="max-h-70 divide-y divide-separator overflow-y-auto rounded-md border border-border">
      {rows.map(({ pattern, inherited, locked }) => (
        <li
          key={pattern}
          ref={pattern === added?.pattern ? addedRow : undefined}
          className="flex h-row items-center gap-2 ps-2 pe-0.5"
        >
          <code title={pattern} className="min-w-0 flex-1 truncate text-xs">
            {pattern}
          </code>
          {inherited && !locked && <span className={SETTINGS_HEADING_CLASS}>{t('Default')}</span>}
          {locked ? (
            <span
              role="img"
              aria-label={t('Always excluded')}
              title={t('Always excluded')}
              className="grid size-(--control-height-sm) place-items-center text-muted"
            >
              <Lock className="size-3.5" />
            </span>
          ) : (
            <IconButton
              size="sm"
              label={t('Remove {pattern}', { pattern })}
              onPress={() => onRemove(pattern)}
            >
              <X />
            </IconButton>
          )}
        </li>
      ))}
    </ul>
  )
}

function ExcludePatternInput({ onAdd }: { onAdd: (pattern: string) => void }) {
  const [text, setText] = useState('')
  function add() {
    // Blank input is ignored and stays in the field. Otherwise, spaces around the pattern are cut
    // off, so " dist " is added as "dist".
    if (!text.trim()) return
    onAdd(text.trim())
    setText('')
  }
  return (
    <form
      className="flex gap-2"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and reload the page. Handling the
        // submit event covers both the Enter key and the button.
        event.preventDefault()
        add()
      }}
    >
      <Input
        aria-label={t('Pattern to exclude')}
        placeholder="**/your-glob"
        className="min-w-0 flex-1 font-mono"
        autoCapitalize="off"
        spellCheck={false}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <Button type="submit" variant="secondary">
        {t('Add')}
      </Button>
    </form>
  )
}
