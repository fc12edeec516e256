import { labelSummary, type CommandSummary } from './commandSummary.ts'

/** Scripts that look whether all is well, by the names that projects give them. */
const checkScript =
  /^(?:lint|tests?|check|type-?check|types|tsc|verify|validate|e2e|coverage|(?:format|fmt|prettier):check)(?::(?!fix|write|update)[\w:-]+)?$/

export function packageManagerSummary(words: readonly string[]): CommandSummary | undefined {
  const manager = words[0]?.toLowerCase() ?? ''
  if (!['pnpm', 'npm', 'yarn'].includes(manager)) return undefined
  const second = words[1] ?? ''
  if (second === '--version' || second === '-v') {
    return labelSummary('package', 'package-manager', `${manager} ${second}`)
  }
  const verb = words
    .slice(1)
    .find((word) => !word.startsWith('-'))
    ?.toLowerCase()
  switch (verb) {
    case 'run':
    case 'exec':
      return scriptSummary(manager, verb, words)
    case 'install':
    case 'add':
      return labelSummary('install', 'install-packages', `${manager} ${verb}`)
    case 'list':
    case 'ls':
      return labelSummary('list', 'list-packages', `${manager} ${verb}`)
    case 'config': {
      const action = words.slice(2).find((word) => !word.startsWith('-'))
      return labelSummary('package', 'package-config', action ? `${manager} config ${action}` : manager)
    }
    case 'version':
      return labelSummary('package', 'package-manager', `${manager} version`)
    default:
      return undefined
  }
}

function scriptSummary(
  manager: string,
  verb: 'run' | 'exec',
  words: readonly string[],
): CommandSummary | undefined {
  const rest = words.slice(words.indexOf(verb) + 1)
  if (verb === 'exec') {
    if (manager === 'yarn') return undefined
    return rest[0] === 'oxfmt'
      ? labelSummary('command', 'format-files')
      : labelSummary('command', 'run', rest.join(' '))
  }
  const script = rest.find((word) => !word.startsWith('-'))?.replace(/["',]/g, '')
  if (!script) return undefined
  const text = `${manager} run ${script}`
  return checkScript.test(script)
    ? labelSummary('check', 'check', text)
    : labelSummary('command', 'run', text)
}
