/*
 * Renders what the user sees of an agent's tool or permission request before answering it.
 * ToolRequestDetails combines the request's own input with the matching tool call from the
 * timeline, then shows either a task for another agent, or the subject, folders, warnings, diff
 * and remaining input. PermissionDetailsView and RawDetails take the details that readRequest
 * returns when it finds no tool. Members draws the label-and-text rows for both kinds of request
 * and drops those without text.
 */
import { Suspense } from 'react'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { DeferredInlineDiffView } from '../../shell/deferred/deferredFeatures.ts'
import { CodeToAllow } from '../../frame/controls/CodeToAllow.tsx'
import { t } from '../../frame/text/t.ts'
import { locateThread } from '../../threads/actions/input/locateThread.ts'
import { useRuntimeItem } from '../../timeline/useRuntimeItem.ts'
import { toolLabel } from './agentWords.ts'
import { proposedDiff } from './proposedDiff.ts'
import { otherMembers } from './otherMembers.ts'
import {
  handedTask,
  isLongSummary,
  isOwnFolder,
  type PermissionDetails,
  type ToolDetails,
  readCommandFolders,
  toolSubject,
} from './requestReaders.ts'

const CODE = 'font-mono wrap-anywhere whitespace-pre-wrap'

/**
 * Shows everything that the agent wants to do: the command, the diff or the task, and the rest of the tool's
 * input. Details that the request lacks are taken from the tool call in the conversation.
 */
export function ToolRequestDetails({
  threadId,
  tool,
  summary,
}: {
  threadId: string
  tool: ToolDetails
  summary: string
}) {
  const { toolName, displayName, input, decisionReason, blockedPath, itemId = '' } = tool
  // Has to stay above the early return for tasks, because React needs the same hooks in the same
  // order on every render.
  const item = useRuntimeItem(threadId, itemId)
  // An item that has a fileCount doesn't supply the subject, so a single path isn't presented as
  // the whole change.
  const isOfOneFile = item?.payload.fileCount === undefined
  const subject = toolSubject(input) ?? (item && isOfOneFile ? toolSubject(item.payload) : undefined)
  // Empty input is replaced by the arguments of the timeline item, if they are a record: with
  // input {} and args { command: 'make' }, the command comes from args.
  const given = Object.keys(input).length > 0 || !isRecord(item?.payload.args) ? input : item.payload.args
  const task = handedTask(tool)
  if (task)
    return (
      <>
        <Note text={task.prompt} />
        <Members members={otherMembers(given, { as: 'task' })} />
      </>
    )

  // The subject is left out only if a long or multi-line summary already contains it word for
  // word. A short summary such as "Run make" doesn't hide the subject "make".
  const isSubjectTold = subject !== undefined && isLongSummary(summary) && summary.includes(subject)
  const label = displayName ?? toolLabel(toolName)
  const shownSubject = isSubjectTold ? undefined : subject
  const diff = item?.type === 'file_change' ? proposedDiff(item.payload) : undefined
  // The item's type decides if there is an item, even when the input has a command member.
  const isCommand = item ? item.type === 'command_execution' : 'command' in input
  // Undefined for a thread that can't be located. Then isOwnFolder is false for every folder, so
  // all of them are shown.
  const own = locateThread(threadId)?.projectLocation
  // For a command, the text "[in /work] Lists files" yields the folder /work and leaves "Lists
  // files" as the remark. Other tools keep their text whole.
  const { folders, said } = isCommand
    ? readCommandFolders(given, tool.text)
    : { folders: [], said: tool.text }
  const description = isCommand && typeof given.description === 'string' ? given.description : undefined
  // A diff requires a file_change item, so it never coincides with a command. A file change
  // without a diff counts as 'other'.
  const as = diff ? 'change' : isCommand ? 'command' : 'other'
  const others = otherMembers(given, { as, subject, folders })
  return (
    <>
      {(label || shownSubject) && (
        <p className={CODE}>
          {label && <span className="text-muted">{label} </span>}
          {shownSubject && <CodeToAllow text={shownSubject} />}
        </p>
      )}
      {folders
        .filter((folder) => !isOwnFolder(folder, own))
        .map((folder) => (
          <p key={folder}>
            <span className="text-muted">{t('In the folder:')}</span>{' '}
            <span className={CODE}>
              <CodeToAllow text={folder} />
            </span>
          </p>
        ))}
      {given.dangerouslyDisableSandbox === true && (
        <p className="text-warning">{t('Runs outside the sandbox.')}</p>
      )}
      {decisionReason && <p className="text-warning">{decisionReason}</p>}
      {blockedPath && (
        <p>
          <span className="text-muted">{t('Blocked path:')}</span>{' '}
          <span className={CODE}>
            <CodeToAllow text={blockedPath} />
          </span>
        </p>
      )}
      {diff && (
        // While the diff view is loading, show the same text that it shows while it prepares a diff. The
        // diff's plain text would only appear for a moment.
        <Suspense fallback={<p className="py-1 text-xs text-muted">{t('Preparing the diff…')}</p>}>
          <DeferredInlineDiffView diffText={diff} filePath={subject ?? ''} isToAllow />
        </Suspense>
      )}
      <Members members={others} />
      {said && said !== description && <Note text={said} />}
      {description && description !== summary && <Note text={description} className="text-muted" />}
    </>
  )
}

/**
 * Without patterns, the joined text is empty and Members omits the row.
 */
export function PermissionDetailsView({
  details: { permission, patterns, metadata },
}: {
  details: PermissionDetails
}) {
  return (
    <Members
      members={[
        [t('Permission:'), permission],
        [
          t('{count, plural, one {Pattern:} other {Patterns:}}', { count: patterns.length }),
          patterns.join(', '),
        ],
        ...otherMembers(metadata, { as: 'other' }),
      ]}
    />
  )
}

const Note = ({ text, className = '' }: { text: string; className?: string }) => (
  <p className={`wrap-anywhere whitespace-pre-wrap ${className}`}>
    <CodeToAllow text={text} />
  </p>
)

/**
 * Labels double as React keys, so they must be distinct within one list. If no member has text,
 * nothing is rendered, not even the surrounding box.
 */
function Members({ members }: { members: readonly (readonly [label: string, text: string])[] }) {
  const shown = members.filter(([, text]) => text)
  if (shown.length === 0) return null
  return (
    <div className={CODE}>
      {shown.map(([label, text]) => (
        <p key={label}>
          <span className="text-muted">{label}</span> <CodeToAllow text={text} />
        </p>
      ))}
    </div>
  )
}

/**
 * The pre element keeps the indentation that detailsText gives to JSON.
 */
export function RawDetails({ text }: { text: string }) {
  return (
    <pre className={CODE}>
      <CodeToAllow text={text} />
    </pre>
  )
}
