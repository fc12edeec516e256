import { Clock, Globe, Search } from 'lucide-react'
import {
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { isComposing } from '../../frame/util/isComposing.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { completeAddress, isSearchAddress, normalizeBrowserAddress } from '../address.ts'
import { runBrowserNavigation } from '../commands.ts'
import { focusPage } from '../pages/focusPage.ts'
import { useAddressFocusStore } from './useAddressFocusStore.ts'
import { addressRows, type BrowserAddressSuggestion } from './addressRows.ts'

const SUGGEST_DEBOUNCE_MS = 110
const POPUP_GAP = 4

type Props = {
  activeTabId: string | null
  activeUrl: string
  disabled: boolean
  /**
   * Called with an image of the page when suggestions open, and with null when they close. The image is shown
   * instead of the live page while the suggestions cover part of it.
   */
  onPreviewChange: (dataUrl: string | null) => void
}

export function BrowserAddressBar({ activeTabId, activeUrl, disabled, onPreviewChange }: Props) {
  const input = useRef<HTMLInputElement>(null)
  /**
   * The text that the user is editing. Undefined while the field doesn't have the focus and shows the page's
   * address.
   */
  const [typed, setTyped] = useState<string>()
  const [rows, setRows] = useState<BrowserAddressSuggestion[]>([])
  const [highlight, setHighlight] = useState(-1)
  const request = useRef({ number: 0, timer: 0 })
  const composes = useRef(false)
  const isOpen = typed !== undefined && rows.length > 0

  const clearRows = () => {
    request.current.number += 1
    clearTimeout(request.current.timer)
    setRows([])
    setHighlight(-1)
  }

  const complete = (address: string) => {
    const field = input.current
    // Don't change the field during a composition of an input method.
    if (composes.current) return
    const text = field?.value ?? ''
    const rest = completeAddress(text, address)
    if (!field || !rest || document.activeElement !== field) return
    field.value = text + rest
    field.setSelectionRange(text.length, field.value.length)
    setTyped(field.value)
  }

  const suggest = (query: string, mayComplete: boolean) => {
    clearRows()
    // Windows that only mirror the host's browser, such as on a phone, get no suggestions.
    if (!query.trim() || !hasClientCapability('nativeBrowserWebContents')) return
    const { number } = request.current
    request.current.timer = window.setTimeout(async () => {
      const answer = await callHost('browserSuggest', { query }).catch(() => undefined)
      if (!answer || request.current.number !== number) return
      setRows(addressRows(answer))
      const [first] = answer.history
      if (mayComplete && first) complete(first.url)
    }, SUGGEST_DEBOUNCE_MS)
  }

  const go = (value?: string) => {
    // Read the text from the field itself, because React may not have rendered the latest completion yet.
    const url = value ?? normalizeBrowserAddress(input.current?.value ?? '')
    if (!url || !activeTabId) return
    runBrowserNavigation(activeTabId, () => callHost('browserNavigate', { tabId: activeTabId, url }))
    focusPage(input.current, activeTabId)
  }

  const handleKey = (event: KeyboardEvent) => {
    if (isComposing(event)) return
    if (event.key === 'Enter') {
      // The page gets the focus next. If it received this Enter key while loading another page, it would stop
      // responding to input.
      event.preventDefault()
      go(rows[highlight]?.value)
    } else if (event.key === 'Escape') {
      event.stopPropagation()
      if (isOpen) clearRows()
      else focusPage(input.current, activeTabId)
    } else if (isOpen && (event.key === 'ArrowDown' || event.key === 'ArrowUp')) {
      event.preventDefault()
      const { length } = rows
      if (event.key === 'ArrowDown') setHighlight((highlight + 1) % length)
      else setHighlight(highlight <= 0 ? length - 1 : highlight - 1)
    }
  }

  const isFocusWanted = useAddressFocusStore(
    ({ isWanted, tabId }) => isWanted && (!tabId || tabId === activeTabId),
  )
  const takeFocus = useEffectEvent(() => {
    const field = input.current
    if (!field) return
    // If the field already had the focus, it still contains the previous tab's address, so replace that.
    field.value = activeUrl
    setTyped(activeUrl)
    clearRows()
    field.focus()
    field.select()
  })
  useEffect(() => {
    if (!isFocusWanted || disabled) return
    useAddressFocusStore.setState({ isWanted: false })
    takeFocus()
  }, [isFocusWanted, disabled])

  usePagePreview(isOpen ? activeTabId : null, onPreviewChange)

  return (
    <>
      <input
        ref={input}
        data-quorvane-browser-address
        type="text"
        role="combobox"
        aria-expanded={isOpen}
        aria-controls="browser-address-rows"
        aria-activedescendant={isOpen && highlight >= 0 ? `browser-address-${highlight}` : undefined}
        aria-label={t('Address')}
        placeholder={t('Search or enter an address')}
        autoComplete="off"
        autoCapitalize="off"
        spellCheck={false}
        disabled={disabled}
        value={typed ?? activeUrl}
        className="h-7 w-full min-w-0 flex-1 rounded-md border border-border bg-transparent px-2 outline-focus focus-visible:outline-2 disabled:opacity-45"
        onFocus={(event) => {
          setTyped(event.currentTarget.value)
          event.currentTarget.select()
        }}
        onBlur={() => {
          setTyped(undefined)
          clearRows()
          onPreviewChange(null)
        }}
        onChange={({ currentTarget: { value } }) => {
          suggest(value, value.length > (typed?.length ?? 0))
          setTyped(value)
        }}
        onCompositionStart={() => void (composes.current = true)}
        onCompositionEnd={() => void (composes.current = false)}
        onKeyDown={handleKey}
      />
      {isOpen && (
        <SuggestionPopup
          field={input}
          rows={rows}
          highlight={highlight}
          onHighlight={setHighlight}
          onChoose={go}
        />
      )}
    </>
  )
}

function usePagePreview(tabId: string | null, onPreviewChange: Props['onPreviewChange']): void {
  const tell = useEffectEvent(onPreviewChange)
  useEffect(() => {
    if (!tabId) return
    let isOver = false
    ignoreFailure(
      callHost('browserCapturePreview', { tabId }).then(({ dataUrl }) => {
        if (!isOver && dataUrl) tell(dataUrl)
      }),
    )
    return () => {
      isOver = true
      tell(null)
    }
  }, [tabId])
}

function SuggestionPopup(props: {
  field: RefObject<HTMLElement | null>
  rows: readonly BrowserAddressSuggestion[]
  highlight: number
  onHighlight: (index: number) => void
  onChoose: (value: string) => void
}) {
  const { field, rows, highlight, onHighlight, onChoose } = props
  const [place, setPlace] = useState<{ left: number; top: number; width: number }>()
  useLayoutEffect(() => {
    const measure = () => {
      const box = field.current?.getBoundingClientRect()
      if (box) setPlace({ left: box.left, top: box.bottom + POPUP_GAP, width: box.width })
    }
    measure()
    addEventListener('resize', measure)
    return () => removeEventListener('resize', measure)
  }, [field])
  if (!place) return null
  return createPortal(
    <div
      id="browser-address-rows"
      role="listbox"
      aria-label={t('Suggestions')}
      className="menu-popover @container fixed z-(--z-index-overlay) flex flex-col p-1"
      style={place}
    >
      {rows.map(({ kind, label, detail, value }, index) => (
        <button
          key={`${kind} ${value}`}
          id={`browser-address-${index}`}
          type="button"
          role="option"
          aria-selected={index === highlight}
          tabIndex={-1}
          className={`flex h-7 items-center gap-2 rounded-md px-2 text-start ${index === highlight ? 'bg-default' : ''}`}
          // Keep the focus in the field.
          onMouseDown={(event) => event.preventDefault()}
          // Don't use `mouseenter`: if the list opens below a resting pointer, that would highlight an entry,
          // and Enter would open it instead of the typed address.
          onMouseMove={() => index !== highlight && onHighlight(index)}
          onClick={() => onChoose(value)}
        >
          <RowIcon kind={kind} value={value} />
          <span className="min-w-0 flex-1 truncate">{label}</span>
          {/* Hide the detail if the list is narrow, because it would leave too little space for the label. */}
          {detail && detail !== label && (
            <span className="max-w-[50%] truncate text-xs text-muted @max-[320px]:hidden">{detail}</span>
          )}
        </button>
      ))}
    </div>,
    document.body,
  )
}

function RowIcon({ kind, value }: Pick<BrowserAddressSuggestion, 'kind' | 'value'>) {
  const Icon = kind === 'history' ? Clock : isSearchAddress(value) ? Search : Globe
  return <Icon aria-hidden className="size-4 shrink-0 text-muted" />
}
