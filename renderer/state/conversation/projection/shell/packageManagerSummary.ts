/*
 * Maps a pnpm, npm or yarn command line to a summary by its first word that isn't a flag. The
 * displayed text is rebuilt from the settings and all words, flags included. Other programs and
 * verbs without a case give undefined.
 */
import { type CommandLabel, type CommandSummary, labelSummary } from './commandSummary.ts'
import { quoted } from './unwrapCommand.ts'

/** Common names for scripts that check a project. */
const checkScript =
  /^(?:lint|tests?|check|type-?check|types|tsc|verify|validate|e2e|coverage|(?:format|fmt|prettier):check)(?::(?!fix|write|update)[\w:-]+)?$/

/** What a command line sets before its command: variables such as `FORCE=1`, and the folder to run in. */
type Surroundings = { settings: readonly string[]; folder: string | undefined }

export function packageManagerSummary(
  words: readonly string[],
  { settings, folder }: Surroundings,
): CommandSummary | undefined {
  const manager = words[0]?.toLowerCase() ?? ''
  if (!['pnpm', 'npm', 'yarn'].includes(manager)) return undefined
  const summary = (kind: CommandSummary['kind'], label: CommandLabel) =>
    labelSummary(kind, label, [...settings, ...words].map(quoted).join(' '), folder)
  // This has to come before the flags are filtered out below.
  if (['--version', '-v'].includes(words[1] ?? '')) return summary('package', 'package-manager')
  // Flags are dropped wherever they stand, so `pnpm -r run test` gives the verb `run` and the
  // script `test`.
  const [verb, ...rest] = words.slice(1).filter((word) => !word.startsWith('-'))
  switch (verb?.toLowerCase()) {
    case 'run': {
      const script = rest[0]?.replace(/["',]/g, '')
      if (!script) return undefined
      // `lint:css` counts as a check, but `lint:fix` is a plain run, because the pattern refuses
      // suffixes that start with fix, write or update.
      return checkScript.test(script) ? summary('check', 'check') : summary('command', 'run')
    }
    case 'exec': {
      if (manager === 'yarn') return undefined
      // The short label shows no command text, so it is used only if there are no variables or
      // folder that it would hide.
      const isPlain = rest[0] === 'oxfmt' && settings.length === 0 && folder === undefined
      return isPlain ? labelSummary('command', 'format-files') : summary('command', 'run')
    }
    case 'install':
    case 'add':
      return summary('install', 'install-packages')
    case 'list':
    case 'ls':
      return summary('list', 'list-packages')
    case 'config':
      return summary('package', 'package-config')
    case 'version':
      return summary('package', 'package-manager')
    default:
      return undefined
  }
}
