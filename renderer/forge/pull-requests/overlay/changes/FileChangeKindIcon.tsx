/*
 * Shows how a file was changed as a coloured icon, whose translated name serves as tooltip and as
 * label for screen readers.
 */
import { FileDiff, FileDigit, FileInput, FileMinus, FilePlus, type LucideIcon } from 'lucide-react'
import { type Message, msg, t } from '../../../../frame/text/t.ts'
import type { FileChangeKind } from './changedFiles.ts'

/**
 * Typed as a full `Record`, so a new kind of change doesn't compile until it has an icon, a name
 * and a colour here. The names are only marked for translation; `t` translates them on rendering.
 */
const LOOKS: Record<FileChangeKind, { Icon: LucideIcon; name: Message; color: string }> = {
  added: { Icon: FilePlus, name: msg('Added', 'state of a file in git'), color: 'text-success' },
  deleted: { Icon: FileMinus, name: msg('Deleted', 'state of a file in git'), color: 'text-danger' },
  renamed: { Icon: FileInput, name: msg('Renamed', 'state of a file in git'), color: 'text-accent' },
  binary: { Icon: FileDigit, name: msg('Binary file'), color: 'text-muted' },
  modified: { Icon: FileDiff, name: msg('Modified', 'state of a file in git'), color: 'text-warning' },
}

export function FileChangeKindIcon({ kind }: { kind: FileChangeKind }) {
  const { Icon, name, color } = LOOKS[kind]
  const label = t(name)
  return (
    <span role="img" aria-label={label} title={label} className="shrink-0">
      <Icon aria-hidden className={`size-4 ${color}`} />
    </span>
  )
}
