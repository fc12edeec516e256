import { RotateCw, X } from 'lucide-react'
import { useRef, useState } from 'react'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { BrowserDeviceEmulation, BrowserTab } from '../../contracts/records/hosts/browser.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { Select } from '../../frame/controls/select/Select.tsx'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useBrowserTabsStore } from '../tabs/useBrowserTabsStore.ts'
import {
  BROWSER_DEVICE_PRESETS,
  BROWSER_EMULATION_SCALES,
  readSide,
  RESPONSIVE,
  withPreset,
} from './devicePresets.ts'

export function BrowserDeviceToolbarGate() {
  const tab = useBrowserTabsStore(({ tabs, activeTabId }) => tabs.find(({ tabId }) => tabId === activeTabId))
  if (!tab?.deviceEmulation || tab.internalPage) return null
  return <BrowserDeviceToolbar key={tab.tabId} tab={tab} emulation={tab.deviceEmulation} />
}

function BrowserDeviceToolbar({ tab, emulation }: { tab: BrowserTab; emulation: BrowserDeviceEmulation }) {
  const change = useEmulationChange(tab.tabId, emulation)
  const presets = [
    { id: RESPONSIVE, label: t('Responsive') },
    ...BROWSER_DEVICE_PRESETS.map(({ id }) => ({ id, label: id })),
  ]
  return (
    <div
      role="toolbar"
      aria-label={t('Device')}
      className="flex min-h-9 shrink-0 flex-wrap items-center gap-2 border-b border-border px-2 py-1 text-xs"
    >
      <span className="text-muted">{t('Device')}</span>
      <Select
        aria-label={t('Device preset')}
        options={presets}
        value={emulation.preset ?? RESPONSIVE}
        onChange={(id) => change((base) => withPreset(base, id))}
      />
      <span className="flex items-center gap-2">
        <SideField
          label={t('Width')}
          value={emulation.width}
          onCommit={(width) => change((base) => ({ ...base, width, preset: RESPONSIVE }))}
        />
        <span aria-hidden>×</span>
        <SideField
          label={t('Height')}
          value={emulation.height}
          onCommit={(height) => change((base) => ({ ...base, height, preset: RESPONSIVE }))}
        />
      </span>
      <IconButton
        size="sm"
        label={t('Rotate')}
        onPress={() => change((base) => ({ ...base, width: base.height, height: base.width }))}
      >
        <RotateCw aria-hidden />
      </IconButton>
      <Select
        aria-label={t('Scale')}
        options={BROWSER_EMULATION_SCALES.map((scale) => ({
          id: String(scale),
          label: `${Math.round(scale * 100)}%`,
        }))}
        value={String(emulation.scale)}
        onChange={(scale) => change((base) => ({ ...base, scale: Number(scale) }))}
      />
      <span className="flex-1" />
      <IconButton size="sm" label={t('Close the device toolbar')} onPress={() => change(() => null)}>
        <X aria-hidden />
      </IconButton>
    </div>
  )
}

/**
 * Returns a function that changes the emulated device. Each change is based on the previous one, even if the
 * host hasn't reported that yet.
 */
function useEmulationChange(tabId: string, shown: BrowserDeviceEmulation) {
  const sent = useRef<BrowserDeviceEmulation>(undefined)
  return (next: (base: BrowserDeviceEmulation) => BrowserDeviceEmulation | null) => {
    const reported = () =>
      useBrowserTabsStore.getState().tabs.find((tab) => tab.tabId === tabId)?.deviceEmulation
    const emulation = next(sent.current ?? reported() ?? shown)
    sent.current = emulation ?? undefined
    const forget = () => {
      if (sent.current === (emulation ?? undefined)) sent.current = undefined
    }
    callHost('browserSetDeviceEmulation', { tabId, emulation }).then(
      () => isSameData(reported(), emulation ?? undefined) && forget(),
      forget,
    )
  }
}

function SideField(props: { label: string; value: number; onCommit: (side: number) => void }) {
  const { label, value, onCommit } = props
  // The text that the user is typing, and the value that it replaces. If the host reports another value in
  // the meantime, the text is ignored.
  const [typed, setTyped] = useState<{ text: string; over: number }>()
  const text = typed?.over === value ? typed.text : String(value)
  return (
    <input
      aria-label={label}
      inputMode="numeric"
      className="h-7 w-16 rounded-md border border-border bg-transparent px-2 text-center tabular-nums outline-focus focus-visible:outline-2"
      value={text}
      onChange={(event) => setTyped({ text: event.currentTarget.value, over: value })}
      onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
      onBlur={() => {
        const side = readSide(text)
        setTyped(undefined)
        if (side !== undefined && side !== value) onCommit(side)
      }}
    />
  )
}
