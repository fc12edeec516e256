import { useEffect, useState } from 'react'
import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { clientDraftPersistenceError } from '../../frame/text/clientDraftPersistenceError.ts'
import { t } from '../../frame/text/t.ts'
import { offerUndo } from '../../frame/toast/offerUndo.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import type { DraftOwnerKind } from '../../state/app/env.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getThread } from '../../state/selectors/records.ts'
import type { DraftContent } from '../../state/drafts/draftContent.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { restoreDraftCandidates } from '../../drafts/experiment/restoreDraftCandidates.ts'
import { readLiveAttempts } from './attempts.ts'
import { subscribeClientSubmissions } from './changes.ts'
import { failToPersist, outcomeUnknownMessage } from './errors.ts'
import { findOutWhetherArrived } from './findOutWhetherArrived.ts'
import { restoreLostLaunch, restoreLaunchChoices } from './restoreLostLaunch.ts'
import { reclaimClientDraftAssets } from './reclaim.ts'
import { removeDeliveredSubmission } from './send.ts'
import {
  type ClientSubmission,
  clientSubmissionRecoveryContent,
  isLocalCheckpoint,
  mayHaveReachedHost,
  submissionMatchesDraftContent,
  submissionScope,
} from './submissionRecord.ts'
import {
  deleteClientSubmission,
  listOpenClientSubmissions,
  readClientSubmission,
  setClientSubmissionState,
} from './submissions.ts'

type Props = {
  kind: DraftOwnerKind
  ownerId: string
  /** Whether the composer is sending. */
  pending: boolean
  /** The composer merges the content into its draft, unless `isMerged` says that this was already done. */
  onRestore: (content: DraftContent, isMerged?: boolean) => void
}

/**
 * Offers to restore or discard a message or draft that wasn't sent, or whose delivery is
 * unknown. Shown above a composer.
 */
export function ClientSubmissionRecoveryNotice(props: Props) {
  // Don't mount the notice while a message is being sent, because its database reads would delay the writes
  // for that message.
  return props.pending ? null : <OpenSubmission {...props} />
}

function OpenSubmission(props: Props) {
  const record = useOpenSubmission(props.kind, props.ownerId)
  const isAsking = useAskingHost(record)
  // If the first message of a thread wasn't sent, don't offer its text here. It is offered with the project's
  // draft, where the user starts new threads.
  if (!record || isAsking || (props.kind === 'thread' && record.content.intent === 'launch')) return null
  return <Notice key={[record.id, record.revision, record.fingerprint].join()} record={record} {...props} />
}

/**
 * Ids of discarded messages while the user can still undo that. Kept outside the component, which
 * may be unmounted meanwhile.
 */
const useDiscarded = create<{ ids: readonly string[] }>(() => ({ ids: [] }))

function setDiscarded(id: string, isDiscarded: boolean): void {
  useDiscarded.setState(({ ids }) => ({
    ids: [...ids.filter((other) => other !== id), ...(isDiscarded ? [id] : [])],
  }))
}

function Notice({ record, kind, ownerId, onRestore }: Props & { record: ClientSubmission }) {
  const [isBusy, setBusy] = useState(false)
  const [isRestored, setRestored] = useState(false)
  const isDiscarded = useDiscarded(({ ids }) => ids.includes(record.id))
  const draft = useAppStore(
    (state) => (kind === 'project' ? state.draftContents : state.threadDraftContents)[ownerId],
  )
  const mayHaveArrived = mayHaveReachedHost(record)
  const held = draft ?? getComposerDraftStore()?.currentDraft(kind, ownerId)
  if (isDiscarded || (!mayHaveArrived && submissionMatchesDraftContent(record, held))) return null

  async function remove(force: boolean) {
    if (await deleteClientSubmission(record.id, force, record)) reclaimClientDraftAssets(record.assets)
  }
  async function restore() {
    onRestore(clientSubmissionRecoveryContent(record))
    restoreDraftCandidates(record)
    restoreLaunchChoices(record)
    await (getComposerDraftStore() ?? failToPersist()).recover(kind, ownerId, (merged) =>
      onRestore(merged, true),
    )
    // If the host may have received the message, keep the stored copy until the user has checked whether it
    // did.
    if (mayHaveArrived) setRestored(true)
    else await remove(false)
  }
  function run(action: Promise<void>) {
    setBusy(true)
    void action
      .catch((error: unknown) => showFailure(clientDraftPersistenceError(error)))
      .finally(() => setBusy(false))
  }
  /** Offers to undo, because this button is next to “Restore” and the text exists nowhere else. */
  function discard() {
    setDiscarded(record.id, true)
    offerUndo(t('The message was discarded.'), () => setDiscarded(record.id, false), {
      onDeclined: () => run(remove(true)),
    })
  }
  return (
    <div role="status" className="flex flex-wrap items-center gap-x-1 px-3 py-1 text-xs text-muted">
      <span className="min-w-0 flex-1">
        {mayHaveArrived ? outcomeUnknownMessage() : t("An earlier draft wasn't sent.")}
      </span>
      <Button size="sm" variant="ghost" isDisabled={isBusy || isRestored} onPress={() => run(restore())}>
        {t(mayHaveArrived ? 'Restore a copy' : 'Restore')}
      </Button>
      <Button size="sm" variant="ghost" isDisabled={isBusy} onPress={discard}>
        {t('Discard')}
      </Button>
    </div>
  )
}

function useOpenSubmission(kind: DraftOwnerKind, ownerId: string): ClientSubmission | undefined {
  const [found, setFound] = useState<{ scope: string; record: ClientSubmission | undefined }>()
  useEffect(() => {
    let newest = 0
    function refresh() {
      const run = ++newest
      const scope = submissionScope(kind, ownerId)
      // If the database fails, keep showing the message that was found before.
      ignoreFailure(
        findOpenSubmission(kind, ownerId).then((record) => run === newest && setFound({ scope, record })),
      )
    }
    refresh()
    const unsubscribe = subscribeClientSubmissions(refresh)
    window.addEventListener('focus', refresh)
    return () => {
      newest += 1
      unsubscribe()
      window.removeEventListener('focus', refresh)
    }
  }, [kind, ownerId])
  return found?.scope === submissionScope(kind, ownerId) ? found.record : undefined
}

async function findOpenSubmission(
  kind: DraftOwnerKind,
  ownerId: string,
): Promise<ClientSubmission | undefined> {
  const isLive = await readLiveAttempts()
  const draftId = getComposerDraftStore()?.currentIdentity(kind, ownerId)?.draftId
  const find = async (isWanted: (record: ClientSubmission) => boolean) =>
    (
      await listOpenClientSubmissions(
        submissionScope(kind, ownerId),
        draftId,
        (one) => one.state !== 'staged' && !isLive(one) && isWanted(one),
      )
    ).at(-1)
  if (kind === 'thread') return (await find(() => true)) ?? findOwnLaunch(ownerId, isLive)
  // Prefer a message that has left the draft, because its text may exist nowhere else. The text of a message
  // that was never sent is still in the draft.
  const hasTakenDraft = (one: ClientSubmission) => !isLocalCheckpoint(one) && one.state !== 'prepared'
  return (await find(hasTakenDraft)) ?? find(isLocalCheckpoint)
}

/**
 * Returns the message with which this thread was created, as long as it is unknown whether the host received
 * it.
 */
async function findOwnLaunch(
  threadId: string,
  isLive: (record: ClientSubmission) => boolean,
): Promise<ClientSubmission | undefined> {
  const record = await readClientSubmission(getThread(threadId)?.remoteId ?? threadId)
  return record && mayHaveReachedHost(record) && !isLive(record) ? record : undefined
}

/**
 * Interval for asking the host again whether it received a message, because it can't answer while it is
 * offline.
 */
const ASK_AGAIN_MS = 5000
/**
 * If the host hasn't answered after this time, show the notice. Without a connection, the first request may
 * hang for a minute.
 */
const ANSWER_LIMIT_MS = 4000

/**
 * Asks the host whether it received a message whose window closed before the response came, and stores the
 * answer. Returns true while the notice should stay hidden: until the answer is there, unless that takes
 * long.
 */
function useAskingHost(record: ClientSubmission | undefined): boolean {
  const [asked, setAsked] = useState<string>()
  const open = record && !isLocalCheckpoint(record) && mayHaveReachedHost(record) ? record : undefined
  useEffect(() => {
    if (!open) return undefined
    let timer: ReturnType<typeof setTimeout> | undefined
    let isOver = false
    async function ask(submission: ClientSubmission) {
      const hasArrived = await findOutWhetherArrived(submission)
      if (isOver) return
      if (hasArrived === undefined) {
        setAsked(submission.id)
        timer = setTimeout(() => void ask(submission), ASK_AGAIN_MS)
      } else
        await (hasArrived ? removeDeliveredSubmission(submission) : giveBackLost(submission)).catch(
          showFailure,
        )
    }
    void ask(open)
    const limit = setTimeout(() => setAsked(open.id), ANSWER_LIMIT_MS)
    return () => {
      isOver = true
      clearTimeout(timer)
      clearTimeout(limit)
    }
  }, [open])
  return open !== undefined && asked !== open.id
}

const giveBackLost = (submission: ClientSubmission): Promise<unknown> =>
  submission.content.intent === 'launch'
    ? restoreLostLaunch(submission)
    : setClientSubmissionState(submission.id, 'failed', { isCertain: true })
