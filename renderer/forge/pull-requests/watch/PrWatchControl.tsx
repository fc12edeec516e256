/*
 * Shows a pull request's automation as a button with a menu, or as a sheet that something else
 * opens, and lets the user change it. `usePrWatch` holds the state: it polls the host, saves new
 * levels and works out whether the user is needed. `Control` calls it outside the menu content and
 * passes the result down, so the button and the content show the same state. A change goes from
 * the slider through `change` to `save`, and the saved watch then replaces the polled one.
 */
import { Bot, BotOff, GitMerge } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import type { PrWatch } from '../../../contracts/records/automation/prWatch.ts'
import { mergeThreadStatusAttention } from '../../../contracts/records/threads/mergeThreadStatusAttention.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { ResponsiveMenuSurface } from '../../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../../frame/controls/useResponsiveMenuMode.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { projectConnectionKey } from '../../../projects/machines/machine.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { remoteThreadId } from '../../../runtime/values/remoteIds.ts'
import { getProject, useThread } from '../../../state/selectors/records.ts'
import { type PrAutomationLevel, prAutomationLevelOf, prWatchBlockedReasonText } from './automationLevel.ts'
import { choosePrFixAgentOnHost, settingsOfProjectHost } from './choosePrFixAgent.ts'
import { PrAutomationSlider } from './PrAutomationSlider.tsx'
import { savePrWatch, type WatchedPr } from './savePrWatch.ts'

type Props = WatchedPr & {
  /**
   * For this and the next field, undefined counts as available. Only an explicit false turns the
   * level off.
   */
  autoFixAvailable?: boolean | undefined
  autoMergeAvailable?: boolean | undefined
  /** The automation of a pull request that was just created, to show it without waiting for the host. */
  initialWatch?: PrWatch | undefined
  /**
   * Called after the first render with an `initialWatch`. The owner may then drop it, because
   * `usePrWatch` keeps its own copy.
   */
  onInitialWatchUsed?: () => void
  onRefreshPr?: () => void
  /** Set if something else opens the control, so that it doesn't need a button. */
  sheet?: { open: boolean; onOpenChange: (isOpen: boolean) => void }
  triggerClassName?: string
}

const POLL_MS = 30_000

/** Shows and changes what the host does automatically for a pull request. */
export const PrWatchControl = (props: Props) => (
  // The key resets the state, so that one pull request never shows the state of another.
  <Control key={`${props.projectId}:${props.prNumber}`} {...props} />
)

function Control(props: Props) {
  const { sheet } = props
  // Only used without `sheet`. With it, the owner holds the open state.
  const [isOpen, setOpen] = useState(false)
  const { mobile } = useResponsiveMenuMode()
  const automation = usePrWatch(props)
  const { level, needsAttention } = automation
  const title = t('Automation')
  const label = triggerLabel(level, needsAttention)
  const Icon = { off: BotOff, fix: Bot, merge: GitMerge }[level]
  // A needed reaction outranks the muted colour of `off`.
  const tone = needsAttention ? 'text-warning' : level === 'off' ? 'text-muted' : ''
  return (
    <ResponsiveMenuSurface
      isOpen={sheet?.open ?? isOpen}
      onOpenChange={sheet?.onOpenChange ?? setOpen}
      label={title}
      placement="bottom end"
      contentClassName="w-[min(320px,100vw-2rem)]"
      dialogClassName="p-4"
      trigger={
        sheet ? null : (
          <IconButton
            label={label}
            className={`${tone} ${props.triggerClassName ?? ''}`}
            onPress={mobile ? () => setOpen(true) : undefined}
          >
            <Icon />
          </IconButton>
        )
      }
    >
      <div className="flex flex-col gap-3 in-[.m-sheet]:p-4">
        {!mobile && <h2 className="text-sm font-semibold">{title}</h2>}
        <Content {...props} automation={automation} title={title} />
      </div>
    </ResponsiveMenuSurface>
  )
}

function triggerLabel(level: PrAutomationLevel, needsAttention: boolean): string {
  if (level === 'off') return t('Automation is off')
  if (needsAttention) return t('Automation needs your attention')
  return level === 'fix'
    ? t('An agent fixes this pull request')
    : t('This pull request is fixed and merged automatically')
}

type Automation = ReturnType<typeof usePrWatch>

function Content({
  projectId,
  automation,
  title,
  source,
  autoFixAvailable = true,
  autoMergeAvailable = true,
}: Props & { automation: Automation; title: string }) {
  // An undefined watch isn't known yet, so the slider is disabled, whereas null means off and can
  // be changed. If fixing isn't available, the slider still works while the level isn't `off`, so
  // that the user can turn the automation off. The button below saves the current level again,
  // which the slider can't do because it ignores an unchanged level.
  const { watch, level, scopeProblem, isAsking, isSaving, change } = automation
  const agent = useFixAgentLabel(projectId, watch) ?? t('An agent')
  return (
    <>
      <PrAutomationSlider
        ariaLabel={title}
        value={level}
        onChange={change}
        autoMergeAvailable={autoMergeAvailable}
        isDisabled={isSaving || watch === undefined || (!autoFixAvailable && level === 'off')}
      />
      <p className="text-xs text-muted">
        {!autoFixAvailable
          ? t("This pull request can't be automated.")
          : autoMergeAvailable
            ? t(
                '{agent} fixes failed checks and replies to reviewers. Once everything is resolved, the pull request is merged.',
                { agent },
              )
            : t("{agent} fixes failed checks and replies to reviewers. It can't merge here.", { agent })}
      </p>
      <Status
        watch={watch}
        scopeProblem={scopeProblem}
        question={
          isAsking ? t('{agentLead} needs your answer to continue.', { agentLead: agent }) : undefined
        }
      />
      {scopeProblem && !watch?.reviewScopeUnsupported && level !== 'off' && source?.account && (
        <Button
          size="sm"
          variant="secondary"
          isDisabled={isSaving || !autoFixAvailable}
          onPress={() => void change(level)}
        >
          {t('Turn on again')}
        </Button>
      )}
    </>
  )
}

/**
 * Returns the name of the agent that fixes problems of the pull request. If the automation is off, returns
 * the agent that it would use.
 */
function useFixAgentLabel(projectId: string, watch: PrWatch | null | undefined): string | undefined {
  const project = getProject(projectId)
  // Ignore errors here: other parts of the window show that the host is unreachable.
  const { value: chosenKind } = useLoaded(
    project && projectId,
    async () => choosePrFixAgentOnHost(project!, await settingsOfProjectHost(project!))?.agentKind,
  )
  const { windows, wsl } = useHostAgentStatusLists(project && projectConnectionKey(project))
  // The agent of an existing automation comes first, even if the settings would now choose another
  // one.
  const kind = watch?.agentKind ?? chosenKind
  // Undefined if the host lists no agent of this kind. `Content` then shows a general name.
  return [...windows, ...wsl].find((status) => status.kind === kind)?.label
}

function Status({
  watch,
  scopeProblem,
  question,
}: Pick<Automation, 'watch' | 'scopeProblem'> & { question: string | undefined }) {
  if (!watch) return null
  // The order decides which message is shown. A scope problem or a question comes first, even
  // while an agent works. A blocked reason only counts without an active thread and without an
  // error: with both `lastError` and `blockedReason` set and no thread, the error is shown.
  const { activeThreadId, lastError, blockedReason } = watch
  const warning =
    scopeProblem ??
    question ??
    (!activeThreadId && !lastError && blockedReason && prWatchBlockedReasonText(blockedReason))
  if (warning)
    return (
      <p role="status" className="text-xs text-warning">
        {warning}
      </p>
    )
  if (activeThreadId) return <p className="text-xs">{t('An agent is working on it now.')}</p>
  return lastError ? <p className="text-xs text-danger">{translateErrorMessage(lastError)}</p> : null
}

function usePrWatch({ initialWatch, onInitialWatchUsed, onRefreshPr, ...props }: Props) {
  const { projectId, prNumber, autoFixAvailable, autoMergeAvailable } = props
  const [isSaving, setSaving] = useState(false)
  // State keeps the first value, so the watch stays visible if the owner clears the prop before
  // the host has answered.
  const [firstWatch] = useState(initialWatch)
  // Whether the last answer contained an automation. It is a ref because a change to it needn't
  // render anything.
  const hadWatch = useRef(false)
  /**
   * Undefined until the first answer, null if there is no automation. After an error, the next poll tries
   * again.
   */
  const { value: watch = firstWatch, change: changeWatch } = useLoaded(
    [projectId, prNumber],
    async (signal): Promise<PrWatch | null> => {
      // If the host answers with a watch, then null, then null again, the pull request is reloaded
      // after the first two answers but not after the third. For this, `hadWatch` must be read
      // before it is overwritten.
      const answer = await callHost('getPrWatch', { projectId, prNumber })
      if (!signal.aborted) {
        // Reload the pull request, because the host may have changed it. This is also needed when the
        // automation has just ended.
        if (answer || hadWatch.current) onRefreshPr?.()
        hadWatch.current = Boolean(answer)
      }
      // Undefined would look like no answer yet and bring back `firstWatch`, so a missing
      // automation has to be null.
      return answer ?? null
    },
    { pollMs: POLL_MS },
  )

  // An effect event calls the latest callback without being a dependency, so a callback that is
  // new on each render doesn't trigger the effect again.
  const noteUsed = useEffectEvent(() => onInitialWatchUsed?.())
  useEffect(() => {
    if (initialWatch) noteUsed()
  }, [initialWatch])

  // Returns false if no agent can be used. Errors from the host are left to `change`.
  async function save(level: PrAutomationLevel): Promise<boolean> {
    if (level === 'off') {
      await callHost('deletePrWatch', { projectId, prNumber })
      changeWatch(null)
      return true
    }
    // `change` has already checked that the project exists.
    const project = getProject(projectId)!
    const current = watch && { agentKind: watch.agentKind, config: watch.config }
    // The agent is chosen anew on each save, also when only the level changes. The one already in
    // use is the fallback if the host's settings give none.
    const agent = choosePrFixAgentOnHost(project, await settingsOfProjectHost(project)) ?? current
    if (!agent) {
      toast.warning(t('No agent is available to fix pull requests.'))
      return false
    }
    const { headBranch, worktreePath, source } = props
    // `fix` and `merge` are saved the same way, apart from the last argument. The returned watch
    // is shown at once instead of after the next poll.
    changeWatch(
      await savePrWatch({ projectId, prNumber, headBranch, worktreePath, source }, agent, level === 'merge'),
    )
    return true
  }

  // The slider awaits this and only then releases its thumb. So a failed save is reported here and
  // returns false: a rejected promise would leave the thumb at the level that wasn't saved.
  async function change(level: PrAutomationLevel): Promise<boolean> {
    // `off` is never refused here, so an automation can be ended even if the pull request no
    // longer supports it. With `autoMergeAvailable` false, `fix` still passes and `merge` doesn't.
    const isRefused =
      (level !== 'off' && (autoFixAvailable === false || watch?.reviewScopeUnsupported)) ||
      (level === 'merge' && autoMergeAvailable === false)
    if (isSaving || isRefused || !getProject(projectId)) return false
    setSaving(true)
    try {
      return await save(level)
    } catch (error) {
      showFailure(error)
      return false
    } finally {
      setSaving(false)
    }
  }

  const scopeProblem = scopeProblemOf(watch)
  const isAsking = useIsAsking(projectId, watch?.activeThreadId)
  return {
    watch,
    isAsking,
    isSaving,
    change,
    scopeProblem,
    level: prAutomationLevelOf(watch),
    // Whether the automation needs the user, for example because it has given up. Otherwise, it would look as
    // if it were still running.
    needsAttention: Boolean(
      scopeProblem ||
      isAsking ||
      (watch && !watch.activeThreadId && (watch.blockedReason || hasGivenUp(watch))),
    ),
  }
}

/**
 * Whether the agent is waiting for the user. The status of the automation only says that the agent is
 * working.
 */
function useIsAsking(projectId: string, threadId: string | undefined): boolean {
  const project = getProject(projectId)
  const hostId = project && projectConnectionKey(project)
  // The watch contains the thread's id as the host knows it. The records are looked up by an id
  // that includes the machine, if the project has a connection key.
  const thread = useThread(threadId && hostId ? remoteThreadId(hostId, threadId) : threadId)
  const status = thread && mergeThreadStatusAttention(thread.status, thread.attention)
  return status === 'needs_approval' || status === 'needs_reply'
}

/** The host continues by itself after errors that end with one of these sentences. */
const GOES_ON = ['Another agent is sent later.', 'The setup script failed in the new worktree.']

/**
 * Compares only the end, because other text may come before the sentence. `Push failed. Another
 * agent is sent later.` doesn't count as given up, but `Push failed.` does.
 */
const hasGivenUp = ({ lastError }: PrWatch) =>
  lastError !== undefined && !GOES_ON.some((end) => lastError.endsWith(end))

/**
 * The unsupported case is checked first, because it has its own message and `Content` then hides
 * the button to turn the automation on again. Without a watch, there is no problem to report.
 */
function scopeProblemOf(watch: PrWatch | null | undefined): string | undefined {
  if (watch?.reviewScopeUnsupported) return t("This machine can't watch pull requests for this account.")
  return watch && !watch.reviewScope
    ? t("Quorvane doesn't know which account can access this pull request.")
    : undefined
}
