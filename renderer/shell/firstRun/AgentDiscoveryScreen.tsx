import { Check, Store } from 'lucide-react'
import { type CSSProperties, useEffect, useRef, useState } from 'react'
import { stopAgentDiscovery } from '../../agents/statuses/discoveryRuns.ts'
import {
  type AgentDiscoveryScope,
  useAgentDiscoveryStore,
} from '../../agents/statuses/useAgentDiscoveryStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { localEnvironmentLabel } from '../../projects/machines/machineLabels.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useScrollFade } from '../chrome/useScrollFade.ts'
import { subscribeDismissAll } from '../overlays/dismissAll.ts'
import { DiscoveredAgentCard } from './DiscoveredAgentCard.tsx'
import {
  type DiscoveredAgentRow,
  discoveredAgentRows,
  isPracticeOnly,
  needsDecision,
} from './discoveredAgentRows.ts'
import { FirstRunLayer } from './FirstRunLayer.tsx'
import { Ripples, WelcomeAppIcon } from './WelcomeHero.tsx'

const COUNTDOWN_SECONDS = 10
const MAX_PLANETS = 12
const NEAR_END_PX = 24

/** Closes the screen. While the search goes on, a note in the corner still shows it. */
const hide = () =>
  useAgentDiscoveryStore.setState(({ discoveryScanning }) =>
    discoveryScanning ? { discoveryHidden: true } : { inFirstLaunchDiscovery: false },
  )

function openRegistry() {
  hide()
  usePanelStore.getState().openSettingsSection('acpRegistry')
}

export function AgentDiscoveryScreen({ isOpen }: { isOpen: boolean }) {
  const isScanning = useAgentDiscoveryStore((state) => state.discoveryScanning)
  const scope = useAgentDiscoveryStore((state) => state.discoveryScope)
  const rows = discoveredAgentRows(useAgentDiscoveryStore((state) => state.discoveredAgents))
  const distros = scope?.kind === 'all' ? scope.wslDistros : []
  useEffect(() => (isOpen ? subscribeDismissAll(hide) : undefined), [isOpen])
  const needsAgent = !isScanning && isPracticeOnly(rows)
  const heading = t(isScanning ? 'Looking for agents' : 'Your agents')
  return (
    <FirstRunLayer isOpen={isOpen} label={heading} onClose={hide}>
      <DiscoveryRadar foundCount={rows.length} scanning={isScanning} />
      <header className="flex flex-col items-center gap-1">
        <h1 className="text-xl font-semibold">{heading}</h1>
        {isScanning && <p className="text-muted">{describeScope(scope)}</p>}
        {isScanning && distros.length > 0 && (
          <p className="flex flex-wrap justify-center gap-1 text-xs *:rounded-sm *:bg-default-soft *:px-1.5">
            <span>{localEnvironmentLabel({ kind: 'native' })}</span>
            {distros.map((distro) => (
              <span key={distro}>{localEnvironmentLabel({ kind: 'wsl', distro })}</span>
            ))}
          </p>
        )}
      </header>
      {rows.length > 0 && <AgentCards rows={rows} namesEnvironments={distros.length > 0} />}
      <footer className="flex flex-col items-center gap-3">
        <p role="status" className="flex items-center gap-2 text-sm text-muted">
          {isScanning ? (
            <PixelLoader size="xs" />
          ) : (
            rows.length > 0 && !needsAgent && <Check aria-hidden className="size-4 text-success" />
          )}
          {needsAgent
            ? t('It only shows you around. Install another one for real work.')
            : t('{count, plural, one {# agent found} other {# agents found}}', { count: rows.length })}
        </p>
        {isScanning ? (
          <div className="flex gap-2">
            <Button autoFocus variant="secondary" onPress={hide}>
              {t('Hide')}
            </Button>
            <Button variant="ghost" onPress={stopAgentDiscovery}>
              {t('Cancel')}
            </Button>
          </div>
        ) : (
          <div className="flex gap-2">
            {needsAgent && (
              <Button variant="secondary" onPress={openRegistry}>
                <Store />
                {t('Install an agent')}
              </Button>
            )}
            <DiscoveryDoneButton isAsking={needsDecision(rows)} />
          </div>
        )}
      </footer>
    </FirstRunLayer>
  )
}

function describeScope(scope: AgentDiscoveryScope | undefined): string {
  if (scope?.kind === 'wsl') return t('Searching {distro}', { distro: scope.distro })
  return t(
    scope?.kind === 'all' && scope.wslDistros.length > 0
      ? 'Searching every environment'
      : 'Searching this computer',
  )
}

/** Scrolls to new cards, until the user scrolls away from the end. */
function AgentCards({ rows, namesEnvironments }: { rows: DiscoveredAgentRow[]; namesEnvironments: boolean }) {
  const contentRef = useRef<HTMLUListElement>(null)
  const { setScrollContainer, scrollEl, scrollFadeStyle } = useScrollFade({ contentRef, maxFadePx: 28 })
  const isFollowing = useRef(true)
  const count = rows.flatMap(({ statuses }) => statuses).length
  useEffect(() => {
    if (isFollowing.current && count > 0) scrollEl?.scrollTo({ top: scrollEl.scrollHeight })
  }, [count, scrollEl])
  return (
    <div
      ref={setScrollContainer}
      style={scrollFadeStyle}
      className="min-h-16 max-w-3xl overflow-y-auto"
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        isFollowing.current = scrollHeight - scrollTop - clientHeight <= NEAR_END_PX
      }}
    >
      <ul ref={contentRef} aria-live="polite" className="flex flex-wrap justify-center gap-2">
        {rows.map((row) => (
          <DiscoveredAgentCard key={row.kind} row={row} namesEnvironments={namesEnvironments} />
        ))}
      </ul>
    </div>
  )
}

/**
 * Closes the screen when pressed, or after a countdown. There is no countdown if the user has to make a
 * choice or has used the agents' cards.
 */
function DiscoveryDoneButton({ isAsking }: { isAsking: boolean }) {
  const isCounting = useAgentDiscoveryStore((state) => !state.discoveryAutoHideCancelled) && !isAsking
  const [seconds, setSeconds] = useState(COUNTDOWN_SECONDS)
  useEffect(() => {
    if (!isCounting) return
    const deadline = Date.now() + COUNTDOWN_SECONDS * 1000
    const timer = setInterval(() => {
      const left = Math.max(0, Math.round((deadline - Date.now()) / 1000))
      setSeconds(left)
      if (left === 0) hide()
    }, 1000)
    return () => clearInterval(timer)
  }, [isCounting])
  return (
    <Button autoFocus className="tabular-nums" onPress={hide}>
      <Check />
      {isCounting ? t('Done ({seconds})', { seconds }) : t('Done')}
    </Button>
  )
}

function DiscoveryRadar({ foundCount, scanning }: { foundCount: number; scanning: boolean }) {
  const planets = Array.from({ length: Math.min(foundCount, MAX_PLANETS) }, (_, index) => ({
    inset: index % 2 === 0 ? '1.25rem' : 0,
    rotate: `${index * 137}deg`,
    '--year': `${24 + index * 3}s`,
  }))
  return (
    <div aria-hidden className="relative grid size-40 shrink-0 place-items-center">
      {scanning && <Ripples />}
      <div className="quorvane-orbit inset-0" />
      <div className="quorvane-orbit inset-5" />
      {planets.map((style) => (
        <div key={style.rotate} className="quorvane-planet" style={style as CSSProperties} />
      ))}
      <WelcomeAppIcon intro={false} />
    </div>
  )
}
