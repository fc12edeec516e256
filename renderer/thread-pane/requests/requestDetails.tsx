import { Suspense } from 'react'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { DeferredInlineDiffView } from '../../shell/deferred/deferredFeatures.ts'
import { CodeToAllow } from '../../frame/controls/CodeToAllow.tsx'
import { t } from '../../frame/text/t.ts'
import { locateThread } from '../../threads/actions/input/locateThread.ts'
import { useRuntimeItem } from '../../timeline/useRuntimeItem.ts'
import { toolLabel } from './agentWords.ts'
import { proposedDiff } from './proposedDiff.ts'
import {
  detailsText,
  foreignFolder,
  handedTask,
  isOutsideFolderRequest,
  isLongSummary,
  type PermissionDetails,
  type ToolDetails,
  toolSubject,
} from './requestReaders.ts'

const CODE = 'font-mono wrap-anywhere whitespace-pre-wrap'

/**
 * Shows what the agent wants to do: the whole command, the diff, or else everything that the tool was given.
 * Details that the request lacks are taken from the tool call in the conversation.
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
  const item = useRuntimeItem(threadId, itemId)
  const isOfOneFile = item?.payload.fileCount === undefined
  const subject = toolSubject(input) ?? (item && isOfOneFile ? toolSubject(item.payload) : undefined)
  const task = handedTask(tool)
  if (task)
    return (
      <p className="wrap-anywhere whitespace-pre-wrap">
        <CodeToAllow text={task.prompt} />
      </p>
    )

  const isSubjectTold = subject !== undefined && isLongSummary(summary) && summary.includes(subject)
  const label = displayName ?? toolLabel(toolName)
  const shownSubject = isSubjectTold ? undefined : subject
  const diff = item?.type === 'file_change' ? proposedDiff(item.payload) : undefined
  const isCommand = item?.type === 'command_execution' || 'command' in input
  const given = Object.keys(input).length > 0 ? input : item?.payload.args
  const folder =
    isCommand && isRecord(given) ? foreignFolder(given, locateThread(threadId)?.projectLocation) : undefined
  const saysMore = !subject || (Object.keys(input).length > 1 && !isOutsideFolderRequest(tool))
  const raw = !diff && !isCommand && saysMore && detailsText(given)
  return (
    <>
      {(label || shownSubject) && (
        <p className={CODE}>
          {label && <span className="text-muted">{label} </span>}
          {shownSubject && <CodeToAllow text={shownSubject} />}
        </p>
      )}
      {folder && (
        <p>
          <span className="text-muted">{t('In the folder:')}</span>{' '}
          <span className={CODE}>
            <CodeToAllow text={folder} />
          </span>
        </p>
      )}
      {isRecord(given) && given.dangerouslyDisableSandbox === true && (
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
      {raw && <RawDetails text={raw} />}
    </>
  )
}

export function PermissionDetailsView({
  details: { permission, patterns, metadata },
}: {
  details: PermissionDetails
}) {
  const lines = [
    [t('Permission:'), permission],
    [t('{count, plural, one {Pattern:} other {Patterns:}}', { count: patterns.length }), patterns.join(', ')],
    ...Object.entries(metadata).map(([key, value]) => [`${key}:`, detailsText(value)]),
  ]
  return (
    <div className={CODE}>
      {lines.map(
        ([label, value]) =>
          value && (
            <p key={label}>
              <span className="text-muted">{label}</span> <CodeToAllow text={value} />
            </p>
          ),
      )}
    </div>
  )
}

export function RawDetails({ text }: { text: string }) {
  return (
    <pre className={CODE}>
      <CodeToAllow text={text} />
    </pre>
  )
}
