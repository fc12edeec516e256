import { CircleHelp, ShieldAlert } from 'lucide-react'
import { type ReactNode, useId, useState } from 'react'
import { agentLabel as labelOfAgent } from '../../agents/agentLabel.ts'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { useTextMemo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isComposing } from '../../frame/util/isComposing.ts'
import { isHostWorthNaming } from '../../projects/machines/machine.ts'
import { useThreadRight } from '../../projects/machines/useHostRight.ts'
import { useProjectRemoteInfo } from '../../projects/machines/useProjectMachines.ts'
import { isAnswerTooLate } from '../../runtime/client/errors.ts'
import type { RuntimeRequest } from '../../state/conversation/items/types.ts'
import { useProject, useThread } from '../../state/selectors/records.ts'
import { useAgentOfKind } from '../../timeline/rows/useAgentOfKind.ts'
import { ThreadDock } from '../docks/kit/ThreadDock.tsx'
import { ApprovalOptionBar } from './ApprovalOptionBar.tsx'
import { ElicitationForm } from './elicitation/ElicitationForm.tsx'
import { QuestionFormFooter, QuestionFormShell } from './formKit/QuestionFormShell.tsx'
import { QuestionOptionList } from './formKit/QuestionOptionList.tsx'
import { toggled } from './formKit/toggled.ts'
import { dropRequestDraft, givenAnswers } from './formKit/useRequestDraft.ts'
import { PlanApproval, type PlanApprovalActions } from './PlanApproval.tsx'
import { QuestionForm } from './questions/QuestionForm.tsx'
import { useQuestionFormController } from './questions/useQuestionFormController.ts'
import type { UserInputForm } from './questions/userInputForm.ts'
import { RequestBlock } from './RequestBlock.tsx'
import { PermissionDetailsView, RawDetails, ToolRequestDetails } from './requestDetails.tsx'
import { answerRequest, usePendingRequestOutcome } from './requestOutcome.ts'
import {
  handedTask,
  isOutsideFolderRequest,
  isAskedByHelper,
  outcomeOfOption,
  type ReadRequest,
  readRequest,
  type RequestWithOptions,
  toolSubject,
} from './requestReaders.ts'
import type { RequestFormProps, RequestOption, RequestOutcome } from './types.ts'

export type RuntimeRequestDockProps = PlanApprovalActions & {
  threadId: string
  request: RuntimeRequest
  agentLabel?: string | undefined
  /** Returns the focus to the composer, on Escape and when an answer is given. */
  onLeave?: () => void
}

/** Shows what the agent is waiting for, with the controls to answer. Key it by the request's id. */
export function RuntimeRequestDock({
  threadId,
  request,
  agentLabel,
  onLeave,
  ...planActions
}: RuntimeRequestDockProps) {
  const read = useTextMemo(() => readRequest(request), [request])
  const pendingOutcome = usePendingRequestOutcome(threadId, request)
  const mayAnswer = useThreadRight(threadId, 'requests:resolve')
  const isDisabled = pendingOutcome !== undefined || !mayAnswer
  const thread = useThread(threadId)
  const remote = useProjectRemoteInfo(useProject(thread?.projectId))
  const machineLine =
    isHostWorthNaming(remote) && remote.serverName
      ? t('Machine: {currentLabel}', { currentLabel: remote.serverName })
      : undefined
  const agentOf = useAgentOfKind(thread)
  const nameOf = (agent: string) => labelOfAgent(agent, (kind) => agentOf(kind)?.label)

  const { requestId } = request
  /** Resolves to whether the host accepted the answer. */
  async function resolve(response: unknown, outcome: RequestOutcome): Promise<boolean> {
    // Move the focus, because the focused control is about to be disabled and then removed.
    if (document.activeElement?.closest('[data-runtime-request]')) onLeave?.()
    try {
      const isTaken = await answerRequest(threadId, request, response, outcome)
      // Keep comments on a plan, which may still be useful after it was approved or rejected.
      if (isTaken && read.kind !== 'plan') dropRequestDraft(threadId, requestId)
      return isTaken
    } catch (error) {
      if (!isAnswerTooLate(error)) showFailure(error)
      // If the user typed an answer, show no toast: a notice above the composer says that the answer came too
      // late, and offers the text.
      else if (!givenAnswers(threadId)[requestId])
        // Name the thread, because the user may now be looking at another one, which may also have a
        // question.
        toast.info(t('Your answer came too late. The agent is no longer waiting for it.'), {
          description: thread?.title,
        })
      return false
    }
  }

  const form: RequestFormProps = {
    threadId,
    requestId,
    isDisabled,
    isPending: pendingOutcome === 'answered',
    onSubmit: (response, outcome) => void resolve(response, outcome),
  }

  function choose(asked: RequestWithOptions, ...optionIds: string[]) {
    const [optionId] = optionIds
    if (optionId === undefined) return Promise.resolve(false)
    return resolve({ optionId, ...(optionIds.length > 1 && { optionIds }) }, outcomeOfOption(asked, optionId))
  }

  function renderRequest(): ReactNode {
    switch (read.kind) {
      case 'elicitation':
        return <ElicitationForm params={read.params} {...form} />
      case 'questions':
        return <AgentQuestions form={read.form} {...form} />
      case 'choice':
        return (
          <>
            <RequestBlock
              icon={CircleHelp}
              summary={read.summary}
              lead={t('{agentLead} needs your answer to continue.', {
                agentLead: agentLabel ?? t('The agent'),
              })}
            />
            <RequestOptionsForm
              {...read}
              isDisabled={isDisabled}
              onSubmit={(ids) => void choose(read, ...ids)}
            />
          </>
        )
      case 'plan':
        return (
          <PlanApproval
            threadId={threadId}
            requestId={requestId}
            request={read}
            isDisabled={isDisabled}
            onChoose={(optionId) => choose(read, optionId)}
            {...planActions}
          />
        )
      case 'permission': {
        // The request may come from a helper: another agent that works for the thread's agent. The summary
        // then starts with the helper's name. Put that name before the title, too.
        const from = isAskedByHelper(request) ? `${String(request.payload.asker)}: ` : ''
        const asked = { ...read, summary: read.summary.slice(from.length) }
        const title = permissionTitle(asked, nameOf)
        return (
          <RequestBlock
            icon={ShieldAlert}
            iconClassName="text-warning"
            summary={title ? from + title : read.summary}
            isSummaryLiteral
            lead={machineLine}
            details={permissionDetails(threadId, asked)}
          >
            <ApprovalOptionBar
              options={read.options}
              isDisabled={isDisabled}
              onChoose={(id) => void choose(read, id)}
            />
          </RequestBlock>
        )
      }
    }
  }

  return (
    <ThreadDock ariaLabel={t('Request from the agent')}>
      <div
        role="presentation"
        data-runtime-request
        // Agents may make several requests in a row, and a press that was meant for the previous request must
        // not allow the next one.
        className="takes-no-hasty-press @container/request flex flex-col gap-2 p-3"
        onKeyDown={(event) => {
          if (
            event.key !== 'Escape' ||
            isComposing(event) ||
            !event.currentTarget.contains(event.target as Node)
          )
            return
          // Mark the key as handled, because the conversation may be in a panel that closes on Escape.
          event.preventDefault()
          onLeave?.()
        }}
      >
        {renderRequest()}
        {!mayAnswer && <p className="text-muted">{t('This device has view-only access.')}</p>}
        {pendingOutcome !== undefined && (
          <p role="status" className="appears-late flex items-center gap-2 text-muted">
            <PixelLoader size="xxs" />
            {t('Sending your answer')}
          </p>
        )}
      </div>
    </ThreadDock>
  )
}

/**
 * A readable title for a request. Many agents use the command or the file as the summary, which is
 * already shown below as code.
 */
function permissionTitle(
  { summary, tool }: ReadRequest & { kind: 'permission' },
  nameOf = (agent: string) => agent,
): string {
  const task = tool && handedTask(tool)
  if (task?.to) return t('Give this task to {agent}?', { agent: nameOf(task.to) })
  if (task) return t('Give this task to another agent?')
  if (tool && isOutsideFolderRequest(tool)) return t('Allow access outside the project folder?')
  if (tool && summary === tool.input.command) return t('Run this command?')
  const isFile = summary !== '' && tool && `/${toolSubject(tool.input) ?? ''}`.endsWith(`/${summary}`)
  return isFile ? t('Allow this?') : summary
}

function permissionDetails(threadId: string, request: ReadRequest & { kind: 'permission' }) {
  const { tool, permission, raw } = request
  if (tool) return <ToolRequestDetails threadId={threadId} tool={tool} summary={permissionTitle(request)} />
  if (permission) return <PermissionDetailsView details={permission} />
  return raw && <RawDetails text={raw} />
}

function AgentQuestions({ form, ...props }: RequestFormProps & { form: UserInputForm }) {
  const controller = useQuestionFormController(form, props.threadId, props.requestId)
  return (
    <QuestionForm
      controller={controller}
      onDecline={() => props.onSubmit({ action: 'cancel' }, 'cancelled')}
      {...props}
    />
  )
}

function RequestOptionsForm(props: {
  options: readonly RequestOption[]
  multiSelect: boolean
  isDisabled: boolean
  onSubmit: (optionIds: readonly string[]) => void
}) {
  const { options, multiSelect, isDisabled, onSubmit } = props
  const formId = useId()
  const [chosen, setChosen] = useState<readonly string[]>([])
  return (
    <QuestionFormShell
      formId={formId}
      activeStepId="options"
      isLastStep
      isDisabled={isDisabled}
      onSubmit={() => onSubmit(chosen)}
      footer={
        multiSelect && (
          <QuestionFormFooter
            formId={formId}
            isLastStep
            canSubmit={chosen.length > 0}
            isDisabled={isDisabled}
          />
        )
      }
    >
      <QuestionOptionList
        label={t('Options')}
        options={options}
        value={chosen}
        multiSelect={multiSelect}
        isDisabled={isDisabled}
        onChoose={(optionId) => (multiSelect ? setChosen(toggled(chosen, optionId)) : onSubmit([optionId]))}
      />
    </QuestionFormShell>
  )
}
