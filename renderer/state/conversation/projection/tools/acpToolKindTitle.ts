/*
 * Builds the title and icon of a tool call from its kind, its structured arguments and locations,
 * and the agent's own text. One path is looked up first, and a switch on the lower-cased kind then
 * chooses the form of the title. The branches prefer structured data, then the text, then a bare
 * label. Without a listed kind, a title is returned only if the name or text reads like a file
 * edit, so the caller has to handle undefined.
 */
import { type Fields } from '../../../../contracts/helpers/isRecord.ts'
import { t } from '../../../../frame/text/t.ts'
import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { firstText, trimmedText } from '../../items/payload.ts'
import { isFileEditName } from './fileEdits.ts'
import { editedPath } from './editedPath.ts'
import { readTitle, runTitle } from './knownToolTitle.ts'
import { titleIcon } from './titleIcon.ts'
import { argumentPath, locationPaths, pathInText } from './toolArguments.ts'
import { labelledTitle, pathTitle, searchTitle, type ToolTitle } from './toolTitle.ts'

/**
 * Returns the title for agents that report only the kind of a tool call, such as "read", and describe the
 * rest as text.
 */
export function acpToolKindTitle(payload: RuntimePayload, args: Fields): ToolTitle | undefined {
  const kind = trimmedText(payload.kind)?.toLowerCase()
  const name = trimmedText(payload.name)
  const text = trimmedText(payload.title) ?? name
  // Tests the name as well as the text, because a title replaces the name in `text` and could hide
  // a name such as `apply_patch`.
  const isEdit = (name !== undefined && isFileEditName(name)) || (text !== undefined && isFileEditName(text))
  const changesFile = isEdit || kind === 'edit' || kind === 'delete'
  // Goes from structured sources to guesswork. `editedPath` may take a path from a diff, so it is
  // asked only for calls that change a file.
  const path =
    locationPaths(payload)[0] ??
    argumentPath(args) ??
    (changesFile ? editedPath(payload) : undefined) ??
    pathInText(text)
  const edit = () => fileTitle('edit', t('Edit'), path, text)

  switch (kind) {
    case 'read':
      return path ? readTitle(path, args) : fileTitle('file', t('Read'), path, text)
    case 'edit':
      return edit()
    case 'delete':
      return fileTitle('delete', t('Delete'), path, text)
    case 'move':
      return moveTitle(payload, path, text)
    case 'search': {
      const query = firstText(args, 'pattern', 'query', 'regex', 'search')
      // The agent's text is used only without a query. If both are missing, the search title is
      // made from the path alone.
      return query || !text ? searchTitle(query, path) : { title: text, icon: 'search' }
    }
    case 'fetch':
      return labelledTitle('web', t('Fetch'), firstText(args, 'url') ?? withoutLabel(text, t('Fetch')))
    case 'switch_mode':
      return { title: text ? t('Switch mode: {title}', { title: text }) : t('Switch mode'), icon: 'plan' }
    case 'execute': {
      const command = firstText(args, 'command')
      return command ? runTitle(command) : labelledTitle('terminal', t('Run'), withoutLabel(text, t('Run')))
    }
    case 'think':
    case 'other':
      // Has to come before the use of the text, so that a call of kind "other" named `apply_patch`
      // still gets the edit title and its path.
      if (isEdit) return edit()
      return text ? { title: text, icon: titleIcon(text) } : undefined
    default:
      return isEdit ? edit() : undefined
  }
}

/** If the path is unknown, uses the agent's own text, which says more than a label alone. */
function fileTitle(
  icon: ToolTitle['icon'],
  label: string,
  path: string | undefined,
  text: string | undefined,
): ToolTitle {
  if (path) return pathTitle(icon, label, path)
  return text ? { title: text, icon } : { title: label, icon }
}

function moveTitle(payload: RuntimePayload, path: string | undefined, text: string | undefined): ToolTitle {
  const [from, to] = locationPaths(payload)
  // The arrow needs both ends. With a single location, `path` is that location, and the title
  // shows it alone.
  return from && to
    ? labelledTitle('edit', t('Move'), `${from} → ${to}`)
    : fileTitle('edit', t('Move'), path, text)
}

/** Removes the label from the start of an agent's text, because the row's title adds that label itself. */
function withoutLabel(text: string | undefined, label: string): string | undefined {
  const rest = text?.toLowerCase().startsWith(label.toLowerCase()) ? text.slice(label.length) : undefined
  // The label counts only as a whole word. For the label "Run", "Run: ls" is shortened to "ls",
  // but "Running tests" leaves "ning tests" and is therefore returned unchanged.
  return rest === undefined || !/^(?:[\s:]|$)/.test(rest) ? text : trimmedText(rest.replace(/^\s*:/, ''))
}
