/*
 * Connects the guide panel to the open pull request. It takes the identity and the state of the
 * pull request from the scope, hashes the loaded diff so that the panel can tell whether a guide
 * is outdated, and passes on what the panel can't do itself: asking an agent, opening a file and
 * submitting the review. It renders nothing if the forge doesn't support review guides.
 */
import { sha256Hex } from '../../../../contracts/helpers/sha256.ts'
import { useMemo } from 'react'
import { t } from '../../../../frame/text/t.ts'
import { useGitStatusStore } from '../../../../state/git/useGitStatusStore.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { useIsOwnPr } from '../../scope/usePrSummary.ts'
import { useAskSession } from '../ask/askSession.ts'
import { usePrOverlayNavigation } from '../PrOverlayNavigation.tsx'
import { PrReviewSubmitControl } from '../review/PrReviewSubmitControl.tsx'
import { PrReviewGuidePanel } from './PrReviewGuidePanel.tsx'

/**
 * A guided tour through the pull request, written by an agent. The host keeps one per pull request, which is
 * outdated once there are new commits.
 */
export function PrReviewGuideTab() {
  const scope = usePrScope()
  const { scoped, location, prNumber, prKey, cacheKey, headSha, contentReady, readOnly } = scope
  const { openFile } = usePrOverlayNavigation()
  const ask = useAskSession()
  const rawDiff = useGitStatusStore((state) => state.prDiffs[cacheKey])
  // Stays undefined until the diff is in the store. The memo avoids hashing a large diff again on
  // each render.
  const diffHash = useMemo(() => (rawDiff === undefined ? undefined : sha256Hex(rawDiff)), [rawDiff])
  const isOwnPr = useIsOwnPr(prKey)
  // Has to stay below the hooks, because React needs the same hooks in each render. It also
  // ensures that `scoped` is set for the code below.
  if (!scoped?.capabilities.reviewGuides) return null
  // Without this, the panel gets no `onAskAgent` and hides its buttons for asking.
  const canAsk = ask?.available === true && !readOnly
  // The key makes React start a new panel for another pull request, repository or head commit. The
  // current step, the picked agent and the typed instructions are therefore reset when new commits
  // arrive.
  return (
    <PrReviewGuidePanel
      key={`${cacheKey}:${scoped.repository}:${headSha ?? ''}`}
      input={{
        projectLocation: location,
        prNumber,
        forgeAccount: scoped.account,
        forgeRepository: scoped.repository,
      }}
      disabled={!contentReady}
      readOnly={readOnly}
      reserveAskButtonSpace={ask?.available === true && !ask.open}
      diffHash={diffHash}
      onAskAgent={
        canAsk
          ? (material) =>
              void ask.send(t('Explain this part of the review guide, and what to look out for.'), material)
          : undefined
      }
      onSelectFile={(path) => openFile(path)}
      finishReview={
        <PrReviewSubmitControl
          triggerLabel={t('Finish the review')}
          projectLocation={location}
          prNumber={prNumber}
          prKey={prKey}
          cacheKey={cacheKey}
          isOwn={isOwnPr}
          disabled={readOnly}
          onSubmitted={scope.reload}
        />
      }
    />
  )
}
