/*
 * Derives the phone header's title, home flag and extra content from the open page or, if there is
 * none, from the current view. Page titles come from a table, view titles from the app state.
 * While the view isn't shown, its selectors return constants, so changes of threads cause no
 * render here.
 */
import { createDeferredComponent } from '../deferred/createDeferredComponent.tsx'
import { Suspense } from 'react'
import { getExperimentById } from '../../state/app/useExperimentsStore.ts'
import { type Message, msg, t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { AppState } from '../../state/app/types.ts'
import { isDraftPaneId } from '../../state/drafts/draftPaneId.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'
import { threadsById } from '../../state/selectors/records.ts'
import type { PageLayoutProps } from '../frame/PageLayout.tsx'
import { PhoneThreadTopBar } from '../phone/PhoneThreadTopBar.tsx'
import { usePhonePage } from '../phone/usePhonePage.ts'

const SubAgentHeaderText = createDeferredComponent(
  async () => (await import('../../thread-pane/sub-agents/SubAgentHeaderText.tsx')).SubAgentHeaderText,
)

/**
 * Holds untranslated messages, which are translated only when the header renders. A page without
 * an entry, such as `settings`, gets no title, because the view's title is also undefined while a
 * page is open.
 */
const PAGE_TITLES: Partial<Record<string, Message>> = {
  profile: msg('Profile', 'page of the user'),
  usage: msg('Usage'),
  projects: msg('Projects'),
  terminal: msg('Terminal'),
  browser: msg('Browser'),
  ports: msg('Ports'),
  notes: msg('Notes'),
  pullRequests: msg('Pull requests'),
  schedules: msg('Schedules'),
  subagent: msg('Sub-agent'),
}

/** Returns the phone header's content for the current page or view. In a wide window, it never changes. */
export function usePhoneHeader(): Pick<
  PageLayoutProps,
  'compactHome' | 'compactTitle' | 'compactHeaderChildren'
> {
  const isCompact = useCompactLayout()
  const page = usePhonePage()
  const showsView = isCompact && page === null
  // These selectors return a boolean or a string instead of a thread object, so that a change to
  // the thread's other fields doesn't render the header.
  const isHome = useAppStore((state) => showsView && isAtHome(state))
  const viewTitle = useAppStore((state) => (showsView ? selectViewTitle(state) : undefined))
  const threadId = useAppStore((state) => (showsView ? selectFocusedThread(state)?.id : undefined))
  const subAgent = usePanelStore((panels) => (page === 'subagent' ? panels.subAgentPanelContext : null))
  const pageTitle = page === null ? undefined : PAGE_TITLES[page]
  // The sub-agent's text takes precedence over the thread's bar. The key mounts a new bar for
  // another thread, so no local state carries over from the previous one.
  return {
    compactHome: isHome,
    compactTitle: pageTitle ? t(pageTitle) : viewTitle,
    compactHeaderChildren: subAgent ? (
      <Suspense>
        <SubAgentHeaderText threadId={subAgent.threadId} parentItemId={subAgent.parentItemId} />
      </Suspense>
    ) : (
      threadId && <PhoneThreadTopBar key={threadId} threadId={threadId} />
    ),
  }
}

/**
 * Whether a phone shows the home view. Also true if the thread that was open last was deleted, here or on
 * another device.
 */
const isAtHome = (state: AppState) =>
  state.view.kind === 'home' || (state.view.kind === 'thread' && !selectFocusedPaneId(state))

function selectViewTitle(state: AppState): string | undefined {
  const { view } = state
  // Drafts come first, because one can also be a pane of a thread view. The lookup at the end
  // finds threads only and would leave such a draft without a title.
  if (view.kind === 'draft' || isDraftPaneId(selectFocusedPaneId(state) ?? '')) return t('New thread')
  if (view.kind === 'experiment') return getExperimentById(view.experimentId)?.title ?? t('Experiment')
  if (view.kind === 'pullRequests') return t('Pull requests')
  if (view.kind === 'schedules') return t('Schedules')
  return selectFocusedThread(state)?.title
}

/**
 * Undefined if no pane has the focus or its id belongs to no thread, so callers must allow for
 * that.
 */
const selectFocusedThread = (state: AppState) =>
  threadsById(state.threads).get(selectFocusedPaneId(state) ?? '')
