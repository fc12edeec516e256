import { useEffect, useRef } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { FindBar } from '../../shell/find/FindBar.tsx'
import { useFindBarChrome } from '../../shell/find/useFindBarChrome.ts'
import { useBrowserFindStore } from '../stores/useBrowserFindStore.ts'
import { useBrowserTabsStore } from '../tabs/useBrowserTabsStore.ts'

export function BrowserFindBarGate() {
  const tabId = useBrowserFindStore((state) => state.tabId)
  const isShown = useBrowserTabsStore(
    ({ tabs, activeTabId }) =>
      tabId !== null &&
      tabId === activeTabId &&
      tabs.some((tab) => tab.tabId === tabId && tab.internalPage === undefined),
  )
  return isShown && tabId !== null && <BrowserFindBar key={tabId} tabId={tabId} />
}

function BrowserFindBar({ tabId }: { tabId: string }) {
  const input = useRef<HTMLInputElement>(null)
  const { query, matchCase, matches, currentIndex, openToken, close, setQuery, toggleMatchCase } =
    useBrowserFindStore()
  useFindBarChrome(input, openToken, close)

  const stop = () => ignoreFailure(callHost('browserStopFindInPage', { tabId, action: 'clearSelection' }))
  const find = (how: { text?: string; forward?: boolean; findNext?: boolean; matchCase?: boolean } = {}) => {
    const request = { text: query, forward: true, findNext: false, matchCase, ...how }
    if (request.text) ignoreFailure(callHost('browserFindInPage', { tabId, ...request }))
    else stop()
  }

  useEffect(
    () => () => {
      ignoreFailure(callHost('browserStopFindInPage', { tabId, action: 'clearSelection' }))
      const state = useBrowserFindStore.getState()
      if (state.tabId === tabId) state.close()
    },
    [tabId],
  )

  return (
    <div className="pointer-events-none absolute inset-x-2 top-2 z-20 flex justify-end">
      <FindBar
        ref={input}
        className="pointer-events-auto max-w-full"
        placeholder={t('Find in page')}
        query={query}
        onQueryChange={(text) => {
          setQuery(text)
          find({ text, findNext: true })
        }}
        caseSensitive={matchCase}
        onToggleCaseSensitive={() => {
          toggleMatchCase()
          if (query) find({ findNext: true, matchCase: !matchCase })
        }}
        matchCount={matches}
        currentIndex={currentIndex}
        onNext={() => find()}
        onPrev={() => find({ forward: false })}
        onClose={close}
      />
    </div>
  )
}
