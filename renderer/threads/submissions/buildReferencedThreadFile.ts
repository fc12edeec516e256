/*
 * Turns a thread mentioned in a message into a Markdown file with a heading, notes on its origin
 * and its transcript. The history is read from the thread's host, through its adapter or else the
 * bound client; if that yields no page, the items held in this window are used. A host that
 * answers with an error ends the export instead, so the local copy never hides a refusal. The
 * store fills in thread and project details that the page lacks.
 */
import { t } from '../../frame/text/t.ts'
import { projectEnvironmentLabel } from '../../projects/machines/useProjectMachines.ts'
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { getRemoteBridgeClient } from '../../remote/browserClient/boundHost.ts'
import { NEGOTIATED_READ_LIMITS } from '../../contracts/wire/readLimits.ts'
import { isHostConnectionError, RemoteRequestError } from '../../runtime/client/errors.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { acceptsRuntimeHistoryNotices } from '../../runtime/connections/hostFlags.ts'
import { parseRemoteEntityId, type RemoteOwnerRef } from '../../runtime/values/remoteIds.ts'
import { threadMentionLabel } from '../../runtime/values/segments.ts'
import { useAppStore } from '../../state/app/store.ts'
import { projectsById, threadsById } from '../../state/selectors/records.ts'
import { cleanTerminalText } from '../../state/conversation/projection/cleanTerminalText.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { listHeldItems } from './heldTranscript.ts'
import { buildThreadTranscript } from './transcripts.ts'

const REFERENCED_THREAD_TRANSCRIPT_CHARS = 200_000
/**
 * Limits what is asked of the host, while the character limit above applies to the text made from
 * it.
 */
const REFERENCED_THREAD_TIMELINE_ENTRIES = 100
const REFERENCED_THREAD_READ_TIMEOUT_MS = 30_000

/**
 * Exports a mentioned thread as Markdown: from its host, or from this window's copy if the host
 * can't be reached.
 */
export async function buildReferencedThreadFile(
  mention: { threadId: string; title?: string },
  owner: RemoteOwnerRef | undefined,
): Promise<{ fileName: string; markdown: string }> {
  const { threadId } = mention
  const page = await readHistory(threadId, owner).catch((error: unknown) => {
    // Any other error leaves `page` undefined, which is what later selects the local copy and its
    // note. That includes status 0, status 499 and the codes `cancelled` and `timeout`.
    if (isRefusal(error)) throw error
  })
  // A page without items also falls back to the held ones, though the file then has no note about
  // an unreachable host.
  const items = (page?.runtimeItems as RuntimeItem[] | undefined) ?? listHeldItems(threadId)
  const transcript =
    buildThreadTranscript(items, REFERENCED_THREAD_TRANSCRIPT_CHARS) ??
    endOfTerminal(page?.terminalScrollback)
  // A page with an empty transcript is still exported, with a sentence saying that nothing was
  // recorded.
  if (!page && !transcript)
    throw new Error(t("The mentioned thread's conversation isn't available on this device."))

  const { threads, projects } = useAppStore.getState()
  const thread = page?.thread ?? threadsById(threads).get(threadId)
  const project = thread && projectsById(projects).get(thread.projectId)
  // For a project this window doesn't know, the owner's desktop id has to do.
  const environment = project ? projectEnvironmentLabel(project) : owner?.desktopId
  const label = threadMentionLabel(mention)
  const paragraphs = [
    [
      `# Referenced Quorvane thread: ${label}`,
      environment && `Environment: ${environment}`,
      thread && `Provider: ${thread.agentKind}`,
      thread?.worktreeBranch && `Branch: ${thread.worktreeBranch}`,
    ],
    [
      'This thread lives on another Quorvane environment, so its recorded conversation is attached in this file rather than readable through `read_thread`.',
      !page &&
        "Note: The thread's host was unreachable when this message was sent; this file contains the transcript cached on this device.",
      page?.runtimeNotice &&
        'Note: The source host recorded a runtime history gap on this thread; some earlier turns may be missing.',
    ],
    [transcript || 'No transcript has been recorded for this thread yet.'],
  ]
  // Conditions that didn't hold have left undefined, false or empty entries, which are dropped
  // here. Each paragraph has a line that is always present, so no paragraph ends up blank.
  const markdown = paragraphs
    .map((lines) => lines.filter((line) => line && typeof line === 'string').join('\n'))
    .join('\n\n')
  return { fileName: referencedThreadFileName(label, threadId), markdown: `${markdown}\n` }
}

async function readHistory(id: string, owner: RemoteOwnerRef | undefined) {
  const adapter = hostAdapterFor({
    id,
    ...(owner && { remoteServerId: owner.desktopId, remoteId: owner.remoteId }),
  })
  // The 30 seconds start when this is called, so time that `withClient` spends beforehand isn't
  // counted.
  const read = async (client: RemoteHostClient) => {
    const { page } = await client.boundedThreadHistory(adapter?.hostId ?? id, {
      targetTimelineEntryCount: REFERENCED_THREAD_TIMELINE_ENTRIES,
      compactDetails: true,
      noticesCapable: adapter !== undefined && acceptsRuntimeHistoryNotices(adapter),
      ...NEGOTIATED_READ_LIMITS,
      signal: AbortSignal.timeout(REFERENCED_THREAD_READ_TIMEOUT_MS),
    })
    return page
  }
  if (!adapter) {
    const bound = getRemoteBridgeClient()
    // Without a bound client this gives undefined rather than an error, and the export goes on
    // with the held items.
    return bound && read(bound)
  }
  const page = await adapter.withClient(read)
  // `&&=` leaves a missing thread or list missing, so the fallbacks in the caller still work. The
  // project is later looked up by the converted thread's `projectId`.
  page.thread &&= adapter.projectThread(page.thread)
  page.runtimeItems &&= adapter.projectRuntimeItems(page.runtimeItems)
  return page
}

/** Whether the host answered with an error, rather than being unreachable. */
const isRefusal = (error: unknown) =>
  error instanceof RemoteRequestError &&
  error.status > 0 &&
  error.status !== 499 &&
  !['cancelled', 'timeout'].includes(error.code ?? '') &&
  !isHostConnectionError(error)

function endOfTerminal(scrollback: unknown): string {
  const text = typeof scrollback === 'string' ? cleanTerminalText(scrollback).trim() : ''
  // Keeps the end, where the latest output is. A text of 200,001 characters loses its first one
  // and gains the marker line, so the result may exceed the limit by that line.
  if (text.length <= REFERENCED_THREAD_TRANSCRIPT_CHARS) return text
  return `[earlier terminal output omitted]\n${text.slice(-REFERENCED_THREAD_TRANSCRIPT_CHARS)}`
}

function referencedThreadFileName(label: string, threadId: string): string {
  // “Fix: Login (v2)” becomes `fix-login-v2`. A label without any letters a to z or digits gives
  // an empty slug, which the name replaces with `thread`.
  const slug = (label.toLowerCase().match(/[a-z\d]+/g) ?? []).join('-').slice(0, 48)
  const hostId = parseRemoteEntityId(threadId, 'thread')?.remoteId ?? threadId
  // Helps to tell apart threads with the same label: a host id `Ab-12-CDEF-34` is reduced to
  // `ab12cdef34`, then to its last eight characters, `12cdef34`.
  const tail = hostId
    .toLowerCase()
    .replaceAll(/[^a-z\d]/g, '')
    .slice(-8)
  return `referenced-thread-${slug || 'thread'}-${tail || 'id'}.md`
}
