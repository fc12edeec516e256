import { type Message, msg, t } from '../../frame/text/t.ts'

type Look = { letter: string; name: Message; color: string }

const MODIFIED: Look = { letter: 'M', name: msg('Modified', 'state of a file in git'), color: 'text-warning' }
const LOOKS: Record<string, Look> = {
  A: { letter: 'A', name: msg('Added', 'state of a file in git'), color: 'text-success' },
  '?': { letter: 'U', name: msg('Untracked', 'state of a file in git'), color: 'text-success' },
  D: { letter: 'D', name: msg('Deleted', 'state of a file in git'), color: 'text-danger' },
  R: { letter: 'R', name: msg('Renamed', 'state of a file in git'), color: 'text-muted' },
  C: { letter: 'C', name: msg('Copied', 'state of a file in git'), color: 'text-muted' },
  U: { letter: '!', name: msg('In conflict', 'state of a file in git'), color: 'text-danger' },
}

export function GitStatusLetterBadge({ status }: { status: string }) {
  const { letter, name, color } = LOOKS[status] ?? MODIFIED
  return (
    <span title={t(name)} className={`w-3 shrink-0 text-center font-mono text-2xs font-semibold ${color}`}>
      {letter}
    </span>
  )
}
