/*
 * Renders one row of the shortcut list, with its title and, on the other side, the recorder, the
 * editable key chips or the fixed keys. The recorder replaces the chips while the shared
 * `recording` names this row. Pressing a chip or the add button sets `recording`, and the
 * recorder's commit or cancel clears it. Changes to the shortcuts go through `changeKeybindings`
 * as functions of the bindings, so the row keeps no copy of them.
 */
import { LockKeyhole, Plus, RotateCcw, X } from 'lucide-react'
import { useRef } from 'react'
import {
  keybindingChordForPlatform,
  type KeybindingEntry,
  QUICK_COMPOSER_TOGGLE_COMMAND,
} from '../../../contracts/settings/keybindings.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { KeyHint } from '../../../frame/controls/KeyHint.tsx'
import { t } from '../../../frame/text/t.ts'
import { formatKeybinding } from '../../../shell/keys/keyChords.ts'
import {
  differsFromDefaults,
  type ShortcutRecording,
  withDefaultBindings,
  withoutBinding,
  withRecordedChord,
} from './bindingChanges.ts'
import { changeKeybindings } from './changeKeybindings.ts'
import { ShortcutRecorder } from './ShortcutRecorder.tsx'
import type { ShortcutRow } from './shortcutRows.ts'

/**
 * What the rows share. The section that lists them owns this state, so starting a recording in one
 * row closes the recorder in another.
 */
export type ShortcutEditor = {
  platform: string
  /** The shortcut that the user is recording now. Only one can be recorded at a time. */
  recording: ShortcutRecording | undefined
  /**
   * Passing undefined ends the recording.
   */
  setRecording: (recording: ShortcutRecording | undefined) => void
  /**
   * Returns the name to show for whatever else uses the chord, or undefined if there is no
   * conflict. A conflict only adds a note to the recorder and doesn't prevent saving.
   */
  conflictName: (chord: string, commandId: string) => string | undefined
}

type Props = { row: ShortcutRow; editor: ShortcutEditor }

export function ShortcutRowView({ row, editor }: Props) {
  const item = useRef<HTMLLIElement>(null)
  const { platform, recording, setRecording, conflictName } = editor
  // Used for both saving and cancelling. The first button in the row is the first chip if there
  // are bindings, otherwise the add button. `preventScroll` keeps the list from jumping when the
  // focus returns.
  function endRecording() {
    setRecording(undefined)
    // The recorder had the focus, so return the focus to the row after the recorder is removed.
    requestAnimationFrame(() => item.current?.querySelector('button')?.focus({ preventScroll: true }))
  }
  return (
    <li
      ref={item}
      className="flex min-h-10 flex-wrap items-center justify-end gap-x-3 gap-y-1 py-1.5 ps-3 pe-1.5"
    >
      <div className="min-w-0 flex-1 basis-36">
        <p className="wrap-anywhere">{row.title}</p>
        {row.description.toLowerCase() !== row.group.toLowerCase() && (
          <p className="text-xs text-muted">{row.description}</p>
        )}
      </div>
      {recording?.rowId === row.id ? (
        <ShortcutRecorder
          allowOverride={row.commandId === QUICK_COMPOSER_TOGGLE_COMMAND}
          platform={platform}
          resolveConflict={(chord) => conflictName(chord, recording.commandId)}
          onCancel={endRecording}
          onCommit={(chord) => {
            // Closes the recorder without waiting for the change to be stored. `recording` still
            // holds the value from this render after the state is cleared, so the next line knows
            // which binding to replace.
            endRecording()
            void changeKeybindings((bindings) => withRecordedChord(bindings, recording, chord))
          }}
        />
      ) : row.commandId ? (
        <BindingChips row={row} editor={editor} commandId={row.commandId} />
      ) : (
        <FixedKeys keys={row.keys} />
      )}
    </li>
  )
}

const CHIP_BUTTON = 'h-full rounded-sm outline-focus hover:text-foreground focus-visible:outline-2'

/**
 * Shows a chip for each binding, with one button to change it and one to remove it. A row without
 * bindings gets a labelled add button instead of the plus icon.
 */
function BindingChips({ row, commandId, editor: { platform, setRecording } }: Props & { commandId: string }) {
  // With a binding, the new chord replaces it and keeps its `when` condition. Without one,
  // `replace` stays undefined and the row's `whenTemplate` supplies the condition.
  const record = (replace?: KeybindingEntry) =>
    setRecording({ rowId: row.id, commandId, when: replace?.when ?? row.whenTemplate, replace })
  return (
    <div className="flex flex-wrap items-center justify-end gap-1">
      {row.bindings.map((binding, index) => {
        // A binding may have no chord on this platform. Its chip is still shown, with a text in
        // place of the keys, so that the user can change or remove it.
        const chord = keybindingChordForPlatform(binding, platform)
        const label = chord ? formatKeybinding(chord, platform) : t('None on this system')
        return (
          <span
            key={index}
            className="flex h-(--control-height-sm) items-center rounded-sm bg-default-soft text-xs"
          >
            <button
              type="button"
              title={t('Press to change')}
              className={`${CHIP_BUTTON} ps-2 pe-0.5 whitespace-nowrap`}
              onClick={() => record(binding)}
            >
              {label}
            </button>
            <button
              type="button"
              aria-label={t('Remove shortcut {keys}', { keys: label })}
              className={`${CHIP_BUTTON} px-1.5 text-muted`}
              onClick={() => void changeKeybindings((bindings) => withoutBinding(bindings, binding))}
            >
              <X className="size-3" />
            </button>
          </span>
        )
      })}
      {row.bindings.length === 0 ? (
        <Button
          size="sm"
          variant="ghost"
          className="border border-dashed border-border font-normal text-muted"
          onPress={() => record()}
        >
          {t('Add shortcut')}
        </Button>
      ) : (
        <IconButton size="sm" label={t('Add shortcut')} onPress={() => record()}>
          <Plus />
        </IconButton>
      )}
      {differsFromDefaults(row, platform) && (
        <IconButton
          size="sm"
          label={t('Reset to default')}
          onPress={() => void changeKeybindings((bindings) => withDefaultBindings(bindings, row))}
        >
          <RotateCcw />
        </IconButton>
      )}
    </div>
  )
}

/**
 * Shows the keys of a row that has no `commandId` and so can't be recorded. Each string also
 * serves as its React key, so `keys` shouldn't contain duplicates.
 */
function FixedKeys({ keys }: { keys: string[] }) {
  const label = t("This shortcut can't be changed")
  return (
    <div title={label} className="flex items-center gap-1.5 pe-1.5">
      <LockKeyhole role="img" aria-label={label} className="size-3 text-muted" />
      {keys.map((key) => (
        <KeyHint key={key}>{key}</KeyHint>
      ))}
    </div>
  )
}
