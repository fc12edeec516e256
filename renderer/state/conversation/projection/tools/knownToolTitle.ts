/*
 * Makes titles for tools that are known by name. `knownToolTitle` looks the name up in a table of
 * small functions, each of which picks the arguments worth showing and passes them to a shared
 * title builder. `readTitle` and `runTitle` are exported as well, so that calls recognized by
 * their kind get the same wording. Several argument names are tried where agents differ.
 */
import { type Fields } from '../../../../contracts/helpers/isRecord.ts'
import { t } from '../../../../frame/text/t.ts'
import { firstText, trimmedText } from '../../items/payload.ts'
import { commandDisplayText } from '../shell/unwrapCommand.ts'
import { subAgentTitle } from './subAgentTitle.ts'
import { argumentPath, readLineRange } from './toolArguments.ts'
import { labelledTitle, pathTitle, searchTitle, type ToolTitle } from './toolTitle.ts'

/**
 * Affects only the `Task` and `Agent` entries. The other makers ignore it.
 */
export type ToolTitleOptions = { bareAgentTitle?: boolean }

type TitleMaker = (args: Fields, options: ToolTitleOptions) => ToolTitle

/** Returns the title of a tool that several agents have under the same name. */
export function knownToolTitle(
  name: string,
  args: Fields,
  options: ToolTitleOptions = {},
): ToolTitle | undefined {
  // Names are case-sensitive. The own-property check prevents a name such as `toString` from
  // reaching an inherited function.
  return Object.hasOwn(makers, name) ? makers[name]!(args, options) : undefined
}

export function readTitle(path: string | undefined, args: Fields): ToolTitle {
  // A range of `10:50` gives the label "Read 10-50". Without a path the range is left out, because
  // line numbers mean nothing without their file.
  const lines = readLineRange(args)?.replace(':', '-')
  return pathTitle('file', path && lines ? `${t('Read')} ${lines}` : t('Read'), path)
}

export function runTitle(command: string): ToolTitle {
  // The command is unwrapped first, and line breaks are replaced afterwards, so the marks apply to
  // the text that is really shown.
  return labelledTitle('terminal', t('Run'), onOneLine(commandDisplayText(command)))
}

/** Marks line breaks, because each line may be a separate command unless it continues the previous one. */
const onOneLine = (command: string) => command.replace(/\s*\\\n\s*/g, ' ').replace(/\s*\n\s*/g, ' ↵ ')

const read: TitleMaker = (args) => readTitle(argumentPath(args), args)
const list: TitleMaker = (args) => pathTitle('list', t('List'), firstText(args, 'path'))
/**
 * There is no fallback text here, so without a description the title consists of the agent's type
 * or a general label.
 */
const agent: TitleMaker = (args, { bareAgentTitle: bare = false }) => ({
  title: subAgentTitle(args, undefined, { bare }),
  icon: 'agent',
})
/**
 * Serves both `KillBash` and `KillShell`, hence the two names for the id.
 */
const stopShell: TitleMaker = (args) =>
  labelledTitle('terminal', t('Stop background command'), firstText(args, 'shell_id', 'bash_id'))
const image: TitleMaker = (args) =>
  pathTitle('image', t('Image'), firstText(args, 'path', 'file_path', 'image_path', 'source'))
/**
 * Shared by the edit tools, including the one for notebooks, which is why `notebook_path` is
 * accepted too.
 */
const edit: TitleMaker = (args) =>
  pathTitle('edit', t('Edit'), firstText(args, 'file_path', 'notebook_path', 'path'))
const run: TitleMaker = (args) => {
  const command = firstText(args, 'command')
  // The description stands in only if there is no command. It is shown as it is, without the
  // treatment that commands get.
  return command ? runTitle(command) : labelledTitle('terminal', t('Run'), trimmedText(args.description))
}
const updatePlan: TitleMaker = () => labelledTitle('plan', t('Update plan'))

/**
 * Several names may share one maker. A name that is missing here makes `knownToolTitle` return
 * undefined, which leaves the title to the caller.
 */
const makers: Readonly<Record<string, TitleMaker>> = {
  Read: read,
  NotebookRead: read,
  // The glob takes the place of the path if no path is given, because it also limits where the
  // search looks.
  Grep: (args) => searchTitle(firstText(args, 'pattern'), firstText(args, 'path', 'glob')),
  Glob: (args) => labelledTitle('list', t('Glob'), firstText(args, 'pattern')),
  LS: list,
  List: list,
  Edit: edit,
  MultiEdit: edit,
  NotebookEdit: edit,
  Write: (args) => pathTitle('edit', t('Write'), firstText(args, 'file_path', 'path')),
  Bash: run,
  TodoWrite: updatePlan,
  update_plan: updatePlan,
  Task: agent,
  Agent: agent,
  BashOutput: (args) =>
    labelledTitle('terminal', t('Read output of background command'), firstText(args, 'bash_id')),
  KillBash: stopShell,
  KillShell: stopShell,
  ExitPlanMode: () => labelledTitle('plan', t('Leave plan mode')),
  EnterPlanMode: () => labelledTitle('plan', t('Enter plan mode')),
  WebFetch: (args) => labelledTitle('web', t('Fetch'), firstText(args, 'url')),
  WebSearch: (args) => labelledTitle('web', t('Search the web'), firstText(args, 'query')),
  ToolSearch: (args) => labelledTitle('search', t('Search tools'), firstText(args, 'query')),
  ScheduleWakeup: (args) => labelledTitle('plan', t('Wake up later'), firstText(args, 'reason')),
  // The fuller description is preferred to the subject if a call has both.
  TaskCreate: (args) => labelledTitle('create', t('Create task'), firstText(args, 'description', 'subject')),
  TaskList: () => labelledTitle('list', t('List tasks')),
  // The id is all that the arguments offer here, so the title shows it in place of the task's
  // subject.
  TaskGet: (args) => labelledTitle('file', t('Read task'), firstText(args, 'id', 'taskId')),
  TaskUpdate: (args) => labelledTitle('edit', t('Update task'), firstText(args, 'id', 'taskId')),
  TaskOutput: (args) => labelledTitle('terminal', t('Read task output'), firstText(args, 'id', 'task_id')),
  TaskStop: (args) => labelledTitle('delete', t('Stop task'), firstText(args, 'id', 'task_id')),
  imageView: image,
  ImageView: image,
  ViewImage: image,
  Image: image,
}
